#pragma once

// What modules keep for one object. A large class stays small this way: its operations are modules
// of functions that take the object first, and what such a module has to remember is a struct in
// its .cpp file:
//
//   struct State {
//     explicit State(ZuCatalogServiceImp& catalog);
//     Behavior<Rows> albums;
//   };
//   Behavior<Rows> ZuCatAlbums::allB(ZuCatalogServiceImp& catalog) {
//     return catalog.state<State>().albums->relayB();
//   }
//
// A state is made when it is first asked for, and goes when its object has closed. (What a module
// keeps for its thread is a ModuleState, see Universe.h.)

#include <memory>
#include <vector>

#include "core/HxCloseSupport.h"
#include "core/Process.h"

namespace talvo {

template <class Owner>
class WithStates : public Closeable {
 public:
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
    while (!states.empty()) states.pop_back();  // the latest first: it may use those before it
  }

 private:
  std::vector<std::pair<TypeKey, std::shared_ptr<void>>> states_;
};

}  // namespace talvo
