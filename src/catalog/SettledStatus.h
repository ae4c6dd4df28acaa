#pragma once

// A status that shows only once it has lasted a while, so that screens don't flicker.

#include "reactive/LkReactive.h"

namespace talvo {

/// Follows a behaviour: what is true shows after so many seconds without a change, and goes so many
/// others after it has ended. It begins with the present value, and closes the behaviour.
Behavior<Value> settledB(const AnyBehavior& raw, double secondsUntilShown, double secondsUntilGone);

}  // namespace talvo
