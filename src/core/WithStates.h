#pragma once

// Lets modules store state for an individual object. This keeps large classes small: their
// operations are functions in separate modules that take the object as the first argument. What
// such a module has to remember is a struct in its .cpp file:
//
//   struct State {
//     explicit State(ZuCatalogServiceImp& catalog);
//     Behavior<Rows> albums;
//   };
//   Behavior<Rows> ZuCatAlbums::allB(ZuCatalogServiceImp& catalog) {
//     return catalog.state<State>().albums->relayB();
//   }
//
// A state is created on first use and destroyed when its object closes. (For state that belongs to
// a thread instead of an object, see ModuleState in Universe.h.)

#include <memory>
#include <vector>

#include "core/HxCloseSupport.h"
#include "core/Process.h"

namespace talvo {

/// Base class for objects that modules can store state for.
template <class Owner>
class WithStates : public Closeable {
 public:
  /// Returns this object's only state of type T, creating it on the first call.
  template <class T>
  T& state() {
    for (auto& [key, state] : states_)
      if (key == &kTypeTag<T>) return *static_cast<T*>(state.get());
    std::shared_ptr<T> made;
    if constexpr (std::is_constructible_v<T, Owner&>) {
      made = std::make_shared<T>(static_cast<Owner&>(*this));
    } else {
      made = std::make_shared<T>();
    }
    states_.emplace_back(&kTypeTag<T>, made);
    return *made;
  }

 protected:
  void onClose() override {
    auto states = std::exchange(states_, {});
    while (!states.empty()) states.pop_back();  // newest first, since a state may use older ones
  }

 private:
  std::vector<std::pair<TypeKey, std::shared_ptr<void>>> states_;
};

}  // namespace talvo
