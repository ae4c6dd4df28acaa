#pragma once

// Runs changes one after another. It is for changes that check the current state first, so that two
// quick taps on a button don't both see the old state.

#include "reactive/LkPromises.h"

namespace talvo {

class ChangeQueue {
 public:
  /// Calls `change` after all earlier changes have finished, whether they succeeded or failed.
  /// `change` returns a promise, and `addP` returns a promise with the same outcome. If an earlier
  /// change is canceled, those that wait for it are canceled too.
  template <class F>
  auto addP(F change) {
    const auto changed = !latest_ || latest_->isResolved()
                             ? change()
                             : latest_->mapP([change](const Outcome&) { return change(); });
    latest_ = changed;
    return changed->runUntilDoneP();
  }

 private:
  AnyPromise latest_;
};

}  // namespace talvo
