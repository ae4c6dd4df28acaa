#pragma once

// The timers of core/HxTimer.h as promises.

#include "core/HxTimer.h"
#include "reactive/LkPromises.h"

namespace talvo::HxTimer {

/// Returns a promise that resolves with `true` after the delay, or is canceled if the thread ends
/// first. The delay begins with this call, even if nobody requests the outcome yet. Calls whose
/// delays end in the same tick return the same promise. Raises an Error if the delay is negative.
Promise<bool> afterDelayP(double seconds);

}  // namespace talvo::HxTimer
