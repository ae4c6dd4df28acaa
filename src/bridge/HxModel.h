#pragma once

// What a model maker returns: a description of the model behind a screen.
//
// A screen never calls the app's logic. It opens a model by name, reads its value, sends it events
// and opens sub-models. The maker describes these, and says what each is for (core/Usage.h):
//
//   auto title = LkReactive::variableB("Norway");
//   auto model = make<HxModel>(title);
//   model->onEvent("rename(name)", "gives the album another name",
//                  [catalog, id](std::string_view name) { return catalog->renameP(id, name); });
//   model->onOpen("cover(size)", "the picture that stands for the album",
//                 [](std::string_view size) { return coverModel(size); });
//   return model;
//
// Everything here runs on the models' thread. Values, events and arguments are copied between
// threads, so they can only hold plain values. Instead of a model, a maker can return a behaviour,
// which is then the model's value; or a promise, whose outcome is then the value.
//
// The handler of an event that takes time returns a promise. Its work is always carried out to the
// end, even if the screen or the whole program closes meanwhile. The same is true of a sub-model's
// maker that returns a `Running<T>`, because that changes something. (Work that matters to this
// screen only, such as a report, is attached to the model instead.) The screen isn't told whether
// an event succeeded. A failure, thrown or returned, is written to the log. If the user has to know
// of it, the handler posts it to the queue of pending errors.

#include <functional>
#include <map>
#include <string>

#include "core/Usage.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class HxModel;

/// What a model maker returns: a model, or a behaviour or promise that becomes the model's value.
class ModelSource {
 public:
  ModelSource(Ref<HxModel> model) : model(std::move(model)) {}
  template <std::derived_from<BehaviorNode> T>
  ModelSource(const NodeRef<T>& valueB);
  ModelSource(AnyPromise promise) : promise(std::move(promise)) {}
  template <class... T>
  ModelSource(const Running<T...>& work) : promise(work), isWork(true) {}

  Ref<HxModel> model;
  AnyPromise promise;   // the value, if there is no model
  bool isWork = false;  // the promise has to be carried out, even if the model closes
};

/// Creates a model from the arguments with which a screen opens it.
using ModelMaker = Described<ModelSource>;
/// Handles an event. Returns the promise of the work that isn't done yet, or null.
using EventHandler = Described<Promise<void>>;

/// The events that a model accepts, and the sub-models that can be opened from it, by name.
class ModelMembers {
 public:
  std::map<std::string, EventHandler, std::less<>> events;
  std::map<std::string, ModelMaker, std::less<>> models;

  /// Sets the handler of an event, and replaces an earlier one. The handler returns nothing, an
  /// Outcome or a promise.
  template <Callback F>
  void onEvent(CallText<std::type_identity_t<F>> call, Purpose purpose, F handler) {
    add(events, EventHandler(call, purpose, std::move(handler)));
  }
  /// Sets the maker of a sub-model, and replaces an earlier one. The name in `call` is the selector
  /// with which screens open the sub-model.
  template <Callback F>
  void onOpen(CallText<std::type_identity_t<F>> call, Purpose purpose, F maker) {
    add(models, ModelMaker(call, purpose, std::move(maker)));
  }

 private:
  template <class T>
  static void add(std::map<std::string, T, std::less<>>& members, T member) {
    members.insert_or_assign(std::string(member.usage.name()), std::move(member));
  }
};

class HxModel final : public Closeable, public ModelMembers {
 public:
  explicit HxModel(AnyBehavior valueB) : valueB(std::move(valueB)) {}
  std::string_view className() const noexcept override { return "HxModel"; }

  AnyBehavior valueB;

 protected:
  /// Closes the value and removes all handlers and makers.
  void onClose() override;
};

template <std::derived_from<BehaviorNode> T>
ModelSource::ModelSource(const NodeRef<T>& valueB) : model(make<HxModel>(valueB)) {}

}  // namespace talvo
