#pragma once

// Functions for the current thread. Functions for idle steps, timers and the thread's end are in
// core/Universe.h.

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo::HxCurrentThread {

/// Returns the thread's name. For a worker, this is the name of its init module, " :: " and its
/// argument.
inline const std::string& DEBUG_getThreadName() { return Universe::current().name(); }

inline void setThreadPriority(Threads::Priority priority) {
  Universe::current().process().use<Threads>().setPriority(priority);
}

/// Requests housekeeping: at the next idle step, the thread closes and destroys objects that are no
/// longer used.
inline void requestIdleGC() { Universe::current().requestHousekeeping(); }

/// Calls `handler` with the name and the values of each notification that this thread receives.
inline void registerExternalMessageDispatchHandler(
    std::function<void(std::string_view name, Args values)> handler) {
  Universe::current().addMessageHandler(Message::Kind::notification,
                                        [handler = std::move(handler)](const Message& message) {
                                          handler(message.name(), message.values.values());
                                        });
}

/// Sends a notification to this thread. It is delivered after the messages that are waiting now.
inline void sendNotification(std::string_view name) {
  Universe::current().mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named(name)));
}
/// Like `sendNotification`, but the notification is delivered before all ordinary messages.
inline void sendNotificationASAP(std::string_view name) {
  Universe::current().mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named(name)), /*urgent=*/true);
}

}  // namespace talvo::HxCurrentThread
