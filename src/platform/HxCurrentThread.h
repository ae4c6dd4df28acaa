#pragma once

// The thread that code runs on. What a module does with it otherwise, such as to wait for idle
// steps, pulses and its end, is in core/Universe.h.

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo::HxCurrentThread {

/// That of a worker is its init module's, " :: " and its argument.
inline const std::string& DEBUG_getThreadName() { return Universe::current().name(); }

inline void setThreadPriority(Threads::Priority priority) {
  Universe::current().process().use<Threads>().setPriority(priority);
}

/// Has the thread let go, when it is next idle, of what was left behind.
inline void requestIdleGC() { Universe::current().requestHousekeeping(); }

/// Calls with each notification that reaches the thread, and the values that it brings.
inline void registerExternalMessageDispatchHandler(
    std::function<void(std::string_view name, Args values)> handler) {
  Universe::current().addMessageHandler(Message::Kind::notification,
                                        [handler = std::move(handler)](const Message& message) {
                                          handler(message.name(), message.values.values());
                                        });
}

/// Notifies this thread itself, behind the messages that wait now; or, as soon as possible, ahead
/// of all ordinary ones.
inline void sendNotification(std::string_view name) {
  Universe::current().mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named(name)));
}
inline void sendNotificationASAP(std::string_view name) {
  Universe::current().mailbox()->post(
      Message(Message::Kind::notification, PlainValues::named(name)), /*urgent=*/true);
}

}  // namespace talvo::HxCurrentThread
