#pragma once

// What a model maker returns: a description of the model behind a screen.
//
// A screen never calls the app's logic. It opens a model by name, reads its value, sends it events
// and opens sub-models; the maker only says what these are:
//
//   auto title = LkReactive::variableB("Norway");
//   auto model = make<HxModel>(title);
//   model->onEvent("rename", [title](std::string_view name) { title->set(name); });
//   model->onOpen("cover", [](std::string_view size) { return coverModel(size); });
//   return model;
//
// Everything here runs on the models' thread. Values, events and arguments travel as copies, so
// they hold plain values only. A maker may also return a behaviour alone, or a promise: a model
// whose value is the promise's outcome.

#include <functional>
#include <map>
#include <string>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class HxModel;

/// What a maker may return.
class ModelSource {
 public:
  ModelSource(Ref<HxModel> model) : model(std::move(model)) {}
  template <std::derived_from<BehaviorNode> T>
  ModelSource(const NodeRef<T>& valueB);
  ModelSource(AnyPromise promise) : promise(std::move(promise)) {}
  /// From what a function called by name returned. Raises an Error for anything else.
  static ModelSource of(const Value& value);

  Ref<HxModel> model;
  AnyPromise promise;  // without a model
};

class HxModel final : public Closeable {
 public:
  explicit HxModel(AnyBehavior valueB) : valueB(std::move(valueB)) {}
  std::string_view className() const noexcept override { return "HxModel"; }

  AnyBehavior valueB;

  using EventHandler = std::function<void(Args)>;
  using Maker = std::function<ModelSource(Args)>;
  std::map<std::string, EventHandler, std::less<>> events;
  std::map<std::string, Maker, std::less<>> models;

  template <Callback F>
  void onEvent(std::string name, F handler) {
    events[std::move(name)] = [handler = std::move(handler)](Args values) mutable {
      (void)callWith(handler, values);
    };
  }
  /// Makes the sub-models of a selector.
  template <Callback F>
  void onOpen(std::string selector, F maker) {
    models[std::move(selector)] = [maker = std::move(maker)](Args values) mutable -> ModelSource {
      return callWith(maker, values);
    };
  }

 protected:
  /// Ends the value and forgets handlers and makers.
  void onClose() override;
};

template <std::derived_from<BehaviorNode> T>
ModelSource::ModelSource(const NodeRef<T>& valueB) : model(make<HxModel>(valueB)) {}

}  // namespace talvo
