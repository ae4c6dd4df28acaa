#pragma once

// Changes that are made one after the other, since each looks first at what there is; and people
// tap twice.

#include "reactive/LkPromises.h"

namespace talvo {

class ChangeQueue {
 public:
  /// Begins the change, which gives a promise, once all before are done. A cancel ends those that
  /// still wait.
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
