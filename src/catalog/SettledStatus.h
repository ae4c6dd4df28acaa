#pragma once

// Delays changes of a status, so that screens don't flicker.

#include "reactive/LkReactive.h"

namespace talvo {

/// Returns the status of `raw` with a delay. A status, which is true or a message, is shown when it
/// hasn't changed for `secondsUntilShown`. The result becomes absent when `raw` has been false or
/// absent for `secondsUntilGone`. The first value is shown immediately. Closing the result closes
/// `raw`.
Behavior<Value> settledB(const Behavior<Value>& raw, double secondsUntilShown,
                         double secondsUntilGone);

}  // namespace talvo
