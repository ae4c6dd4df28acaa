#pragma once

// Changes that are made one after the other, since each looks first at what there is; and people
// tap twice.

#include "reactive/LkPromises.h"

namespace talvo {

class ChangeQueue {
 public:
  /// Begins the change, which gives a promise, once all before are done. It happens also when
  /// nobody keeps the promise.
  template <class F>
  AnyPromise addP(F change) {
    if (!latest_ || latest_->isResolved()) {
      latest_ = change();
    } else {
      latest_ = latest_->mapP([change](const Outcome&) -> Resolution { return change(); });
    }
    return latest_->runUntilDoneP();
  }

 private:
  AnyPromise latest_;
};

}  // namespace talvo
