#pragma once

// For screens whose answers come late or change: what only the service knows comes once there is a
// network.

#include "core/HxUnknown.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"

namespace talvo {

/// The first answer; it is asked for again after each failure, with longer and longer pauses.
inline Promise<Value> askAgainP(std::function<AnyPromise()> ask) {
  constexpr double kFirstPause = 15, kLongestPause = 300;
  for (double pause = kFirstPause;; pause = std::min(2 * pause, kLongestPause)) {
    const Outcome answer = co_await settled(ask());
    if (answer.isData()) co_return answer[0];
    co_await HxTimer::afterDelayP(pause);
  }
}
/// The same as a behaviour, absent until then.
inline AnyBehavior askAgainB(std::function<AnyPromise()> ask) {
  return LkReactivePromiseBridge::promiseToBehavior(askAgainP(std::move(ask)));
}

/// The answer, asked for anew with each change of the cause. Until that is there the one before
/// stays.
inline AnyBehavior askWithEachB(const AnyBehavior& cause, std::function<AnyPromise()> ask) {
  const AnyBehavior answer = cause->closingMapSwitchB(
      [ask = std::move(ask)](const Value&) { return ask()->untilResolvedB({HxUnknown::value()}); });
  AnyBehavior shown = answer->filterB(&HxUnknown::isKnown);
  shown->addCloseTarget(answer.get());
  return shown;
}

}  // namespace talvo
