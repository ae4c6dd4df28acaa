#pragma once

// The thread that code runs on: its name and priority, what it tells itself, and its end. (Work for
// later has modules of its own: core/HxIdle.h, core/HxTimer.h. What lies below is core/Universe.h.)

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo::HxCurrentThread {

/// A worker's is its id (runtime/workers/HxMessagingProcessor.h).
inline const std::string& DEBUG_getThreadName() { return Universe::current().name(); }
/// What its small objects took at most, in bytes.
inline size_t DEBUG_getPeakMemory() { return Universe::current().peakBytesInUse(); }

inline void setThreadPriority(Threads::Priority priority) {
  Universe::current().process().use<Threads>().setPriority(priority);
}

/// Lets go of all that is only cached, when the thread is next idle.
void requestIdleGC();

// Notifications: those that the host sends to all threads, and those of the thread to itself.

/// It comes behind the messages that wait now, or ahead of all; never during the call.
void sendNotification(std::string_view name);
void sendNotificationASAP(std::string_view name);
/// Calls with each one that comes, for as long as the thread lives. Who wants those of one name has
/// util/LkSystemNotifications.h.
void registerExternalMessageDispatchHandler(
    std::function<void(std::string_view name, Args values)> handler);

/// Calls once, when the thread ends, while everything still works.
void registerTerminateHandler(std::function<void()> handler);

}  // namespace talvo::HxCurrentThread
