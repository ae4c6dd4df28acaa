#pragma once

// A behaviour of a store that goes on after the store's disk has failed for a while.

#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactive.h"

namespace talvo {

/// Follows the behaviour that `ask` returns. After an error `ask` is called again every few
/// seconds.
template <class F>
auto recoveringB(F ask) {
  constexpr double kPause = 5;  // seconds
  Variable<int64_t> attempt{1};
  auto followed =
      LkReactive::dataCallB([ask](int64_t) { return ask(); }, Behavior<int64_t>(attempt));
  followed.get()->onErrorE([attempt, self = Weak(followed.get())](std::string_view) {
    if (!self) return;
    HxTimer::afterDelayP(kPause)
        ->whenResolvedDo([attempt](const Outcome& outcome) {
          if (outcome.isData()) attempt->set(attempt->valueNow().number() + 1);
        })
        ->attachTo(self.get());
  });
  return followed;
}

}  // namespace talvo
