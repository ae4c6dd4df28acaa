#pragma once

// The functions of core/HxIdle.h as promises, which resolve with `true`.

#include "core/HxIdle.h"
#include "reactive/LkPromises.h"

namespace talvo::HxIdle {

/// Resolves when the thread has nothing else to do. Only one such promise resolves at each idle
/// step.
Promise<bool> onIdleP();
/// Resolve with the next batch of deferred work. All calls before that batch return the same
/// promise.
Promise<bool> laterP();
Promise<bool> asapP();

}  // namespace talvo::HxIdle
