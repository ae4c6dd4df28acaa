#pragma once

// Notifications from the host to the threads of the process: the app went to the background, memory
// is low, or a preference has changed.
//
// A notification has a name and can carry plain values. It is only sent to threads that have called
// `notificationStreamE` before.

#include "core/Process.h"
#include "reactive/LkReactive.h"

namespace talvo::LkSystemNotifications {

/// Returns an event that sends the values of all notifications with that name, on this thread.
Event notificationStreamE(std::string_view name);

/// Sends a notification to all listening threads. Can be called from any thread.
void broadcast(Process& process, std::string_view name, Args values = {});

}  // namespace talvo::LkSystemNotifications
