#pragma once

// What code may do with the thread it runs on, beyond what its universe offers (core/Universe.h:
// the thread's name, its messages, idle steps, pulses and its end).

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo::HxCurrentThread {

inline void setThreadPriority(Threads::Priority priority) {
  Universe::current().process().use<Threads>().setPriority(priority);
}

}  // namespace talvo::HxCurrentThread
