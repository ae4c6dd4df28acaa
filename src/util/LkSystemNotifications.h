#pragma once

// What the host tells the threads of the process: the app went to the background, memory runs low,
// a preference has changed.
//
// A notification has a name and may carry plain values. It reaches the threads that have asked for
// its name; nobody else, and nobody later.

#include "core/Process.h"
#include "reactive/LkReactive.h"

namespace talvo::LkSystemNotifications {

/// The notifications of that name, on this thread.
Event notificationStreamE(std::string_view name);

/// For the host, from any thread.
void broadcast(Process& process, std::string_view name, Args values = {});

}  // namespace talvo::LkSystemNotifications
