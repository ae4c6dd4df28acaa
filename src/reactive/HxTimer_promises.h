#pragma once

// The delays of core/HxTimer.h as promises.

#include "core/HxTimer.h"
#include "reactive/LkPromises.h"

namespace talvo::HxTimer {

/// ("data", true) once the delay has passed; canceled when the thread ends before. Those who wait
/// for the same tick share one promise. Raises an Error for a negative delay.
Promise<bool> afterDelayP(double seconds);

}  // namespace talvo::HxTimer
