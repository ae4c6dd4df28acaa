#pragma once

// Time in the reactive graph: events after a delay, behaviours that change after one, and the
// operators `calmE` and `calmB` (LkReactive.h) that hold back bursts.
//
// A delay is a number of seconds, or LATER: the thread's next batch of deferred work
// (core/HxIdle.h). Like every node, a timer goes when nobody holds it or a node made of it.

#include "reactive/LkReactive.h"

namespace talvo::LkReactiveTimer {

inline constexpr Delay LATER = Delay::later();

/// Sends true once and ends. For LATER it is `laterB`. Raises an Error for a negative delay.
Event timerE(Delay delay);
/// Sends true again and again.
Event repeatingE(double seconds);
/// Holds `first`, and `next` from the moment when the delay has passed; ends then.
AnyBehavior timedSeqB(Packed first, Delay delay, Packed next);
inline Behavior<bool> falseThenTrueB(Delay delay) {
  return Behavior<bool>(timedSeqB(false, delay, true));
}
inline Behavior<bool> trueThenFalseB(Delay delay) {
  return Behavior<bool>(timedSeqB(true, delay, false));
}
/// False until the next batch of deferred work, then true, and ended. All who ask before it share
/// one, which none of them can close.
Behavior<bool> laterB();

}  // namespace talvo::LkReactiveTimer
