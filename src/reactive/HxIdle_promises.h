#pragma once

// The functions of core/HxIdle.h as promises, which resolve with `true`.

#include "core/HxIdle.h"
#include "reactive/LkPromises.h"

namespace talvo::HxIdle {

/// Returns a promise that resolves when the thread has nothing else to do. Only one such promise
/// resolves at each idle step.
Promise<bool> onIdleP();
/// Returns a promise that resolves with the next batch of `doLater`. All calls before that batch
/// return the same promise.
Promise<bool> laterP();
/// Returns a promise that resolves with the next batch of `doASAP`. All calls before that batch
/// return the same promise.
Promise<bool> asapP();

}  // namespace talvo::HxIdle
