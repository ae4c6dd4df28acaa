#pragma once

// A behaviour that is created on first use and then shared by all callers:
//
//   struct State {
//     SharedBehavior<bool> isEmpty;  // closes when the state goes
//   };
//   return catalog.state<State>().isEmpty.get([&] { return countB()->mapB(...); });
//
// Each caller gets a relay, which it can close without closing the shared behaviour.

#include "core/WeakRegistry.h"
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

/// Behaviours of type B, such as Behavior<Table>, each shared by all callers with the same key. A
/// behaviour ends when nobody uses it any longer.
template <class B>
class SharedBehaviors {
 public:
  /// Whether somebody uses the key's behaviour.
  bool has(const std::string& key) {
    return static_cast<bool>(LkReactive::fetchCachedBehavior(behaviors_, key));
  }
  /// Returns a relay of the key's behaviour. Calls `make` to create the behaviour if nobody uses
  /// it.
  template <class F>
  B get(const std::string& key, F make) {
    B found(LkReactive::fetchCachedBehavior(behaviors_, key));
    if (!found) {
      found = make();
      behaviors_.set(key, found.get());
    }
    return found->relayB(/*autoClose=*/true);
  }

 private:
  WeakRegistry<std::string, BehaviorNode> behaviors_;
};

}  // namespace talvo
