#pragma once

// The moments of core/HxIdle.h as promises of ("data", true).

#include "core/HxIdle.h"
#include "reactive/LkPromises.h"

namespace talvo::HxIdle {

/// When the thread has nothing else to do; a turn of its own for each promise.
Promise<bool> onIdleP();
/// The next batch; all who ask before it runs get the same promise.
Promise<bool> laterP();
Promise<bool> asapP();

}  // namespace talvo::HxIdle
