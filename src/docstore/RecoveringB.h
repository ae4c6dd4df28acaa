#pragma once

// A behaviour of a store that goes on after the store's disk has failed for a while.

#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// How long clients of a store wait before they read again what couldn't be read, in seconds.
inline constexpr double kPauseAfterError = 5;

/// Follows the behaviour that `ask` returns. After an error `ask` is called again every few
/// seconds.
template <class F>
auto recoveringB(F ask) {
  Variable<int64_t> attempt{1};
  auto followed =
      LkReactive::dataCallB([ask](int64_t) { return ask(); }, Behavior<int64_t>(attempt));
  followed.get()->onErrorE([attempt, self = Weak(followed.get())](std::string_view) {
    if (!self) return;
    HxTimer::afterDelayP(kPauseAfterError)
        ->whenResolvedDo([attempt](const Outcome& outcome) {
          if (outcome.isData()) attempt->set(attempt->valueNow().number() + 1);
        })
        ->attachTo(self.get());
  });
  return followed;
}

}  // namespace talvo
