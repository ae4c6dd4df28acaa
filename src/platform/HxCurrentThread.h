#pragma once

// Functions for the current thread: its name and priority, its notifications, and its end. For work
// that runs later, see core/HxIdle.h and core/HxTimer.h.

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo::HxCurrentThread {

/// Returns the thread's name. For a worker, this is its id
/// (runtime/workers/HxMessagingProcessor.h).
inline const std::string& DEBUG_getThreadName() { return Universe::current().name(); }
/// Returns the most memory that the thread's small objects have used at a time, in bytes.
inline size_t DEBUG_getPeakMemory() { return Universe::current().peakBytesInUse(); }

inline void setThreadPriority(Threads::Priority priority) {
  Universe::current().process().platform<Threads>().setPriority(priority);
}

/// At the thread's next idle step, releases the objects that nobody uses and that caches keep alive
/// for a while (see Universe::keepForAGeneration). An LkMemoryCache keeps its values.
void requestIdleGC();

/// Sends a notification to this thread. It is delivered after the messages that are waiting now.
void sendNotification(std::string_view name);
/// Like `sendNotification`, but the notification is delivered before all ordinary messages.
void sendNotificationASAP(std::string_view name);
/// Calls `handler` with the name and the values of every notification that this thread receives.
/// This includes notifications that other modules send for their own use. To receive those of one
/// name, see util/LkSystemNotifications.h.
void registerExternalMessageDispatchHandler(
    std::function<void(std::string_view name, Args values)> handler);

/// Calls `handler` once, when the thread ends. All modules still work then.
void registerTerminateHandler(std::function<void()> handler);

}  // namespace talvo::HxCurrentThread
