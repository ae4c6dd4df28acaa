/*
 * Starts a new timer at each change of the status and drops the previous one, so only a value that
 * outlasts its delay replaces the held one.
 */
#include "catalog/SettledStatus.h"

#include "reactive/LkReactiveTimer.h"

namespace talvo {

Behavior<Value> settledB(const Behavior<Value>& raw, double secondsUntilShown,
                         double secondsUntilGone) {
  Event changes = (*raw).closingMapSwitchE([=](Value status) {
    return LkReactiveTimer::timerE(status.isTrue() ? secondsUntilShown : secondsUntilGone)
        ->constantE({status.isTrue() ? status : Value()});
  });
  return Behavior<Value>(changes->closingHoldB(raw->packedNow()));
}

}  // namespace talvo
