#pragma once

// A behaviour that is made when it is first asked for, and then shared by all who ask:
//
//   struct State {
//     SharedBehavior<bool> isEmpty;  // closes when the state goes
//   };
//   return catalog.state<State>().isEmpty.get([&] { return countB()->mapB(...); });
//
// Each gets a relay, which it may close.

#include "reactive/LkReactive.h"

namespace talvo {

template <class... T>
class SharedBehavior {
 public:
  SharedBehavior() = default;
  SharedBehavior(const SharedBehavior&) = delete;
  SharedBehavior& operator=(const SharedBehavior&) = delete;
  ~SharedBehavior() {
    if (behavior_) behavior_->close();
  }

  template <class F>
  Behavior<T...> get(F make) {
    if (HxCloseSupport::hasBeenOrWillBeClosed(behavior_.get())) behavior_ = make();
    return behavior_->relayB();
  }

 private:
  Behavior<T...> behavior_;
};

}  // namespace talvo
