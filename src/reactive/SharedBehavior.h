#pragma once

// A behaviour that is created on first use and then shared by all callers:
//
//   struct State {
//     SharedBehavior<bool> isEmpty;  // closes when the state goes
//   };
//   return catalog.state<State>().isEmpty.get([&] { return countB()->mapB(...); });
//
// Each caller gets a relay, which it can close without closing the shared behaviour.

#include "reactive/LkReactive.h"

namespace talvo {

/// Closes its behaviour when it is destroyed.
template <class... T>
class SharedBehavior {
 public:
  SharedBehavior() = default;
  SharedBehavior(const SharedBehavior&) = delete;
  SharedBehavior& operator=(const SharedBehavior&) = delete;
  ~SharedBehavior() {
    if (behavior_) behavior_->close();
  }

  /// Returns a relay of the shared behaviour. Calls `make` to create the shared behaviour on first
  /// use, or if it has been closed. With `autoClose`, it closes when its last relay is closed.
  template <class F>
  Behavior<T...> get(F make, bool autoClose = false) {
    if (HxCloseSupport::hasBeenOrWillBeClosed(behavior_.get())) behavior_ = make();
    return behavior_->relayB(autoClose);
  }

 private:
  Behavior<T...> behavior_;
};

}  // namespace talvo
