#pragma once

// Timers for the reactive graph: events after a delay, and behaviours that change after a delay.
// The operators `calmE` and `calmB` (LkReactive.h), which limit how often values are sent, are
// implemented here too.
//
// A delay is a number of seconds, or LATER, which means the thread's next batch of deferred work
// (core/HxIdle.h). Like every node, a timer is destroyed when nothing refers to it or to a node
// derived from it.

#include "reactive/LkReactive.h"

namespace talvo::LkReactiveTimer {

inline constexpr Delay LATER = Delay::later();

/// Returns an event that sends `true` after the delay and then ends. Raises an Error if the delay
/// is negative.
Event timerE(Delay delay);
/// Returns an event that sends `true` again and again, each time after this number of seconds.
Event repeatingE(double seconds);
/// Returns a behaviour that holds `first`, and from the end of the delay on `next`. It ends then.
AnyBehavior timedSeqB(Packed first, Delay delay, Packed next);
inline Behavior<bool> falseThenTrueB(Delay delay) {
  return Behavior<bool>(timedSeqB(false, delay, true));
}
inline Behavior<bool> trueThenFalseB(Delay delay) {
  return Behavior<bool>(timedSeqB(true, delay, false));
}
/// Returns a behaviour that is false until the next batch of deferred work, and then becomes true
/// and ends. All calls before that batch return the same behaviour, which ignores being closed.
Behavior<bool> laterB();

}  // namespace talvo::LkReactiveTimer
