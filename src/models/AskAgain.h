#pragma once

// Repeated requests for screens. An answer that only the service knows may have to wait until there
// is a network.

#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"

namespace talvo {

/// Calls `ask` until it succeeds, and resolves with the result. The pauses after failures become
/// longer and longer.
inline Promise<Value> askAgainP(std::function<AnyPromise()> ask) {
  constexpr double kFirstPause = 15, kLongestPause = 300;
  for (double pause = kFirstPause;; pause = std::min(2 * pause, kLongestPause)) {
    const Outcome answer = co_await settled(ask());
    if (answer.isData()) co_return answer[0];
    co_await HxTimer::afterDelayP(pause);
  }
}
/// Like `askAgainP`, as a behaviour that is absent until `ask` succeeds.
inline Behavior<Value> askAgainB(std::function<AnyPromise()> ask) {
  return LkReactivePromiseBridge::promiseToBehavior(askAgainP(std::move(ask)));
}

}  // namespace talvo
