#pragma once

// What a model maker returns: a description of the model behind a screen.
//
// A screen never calls the app's logic. It opens a model by name, reads its value, sends it events
// and opens sub-models; the maker only says what these are, and what each is for (core/Usage.h):
//
//   auto title = LkReactive::variableB("Norway");
//   auto model = make<HxModel>(title);
//   model->onEvent("rename(name)", "gives the album another name",
//                  [catalog, id](std::string_view name) { return catalog->renameP(id, name); });
//   model->onOpen("cover(size)", "the picture that stands for the album",
//                 [](std::string_view size) { return coverModel(size); });
//   return model;
//
// Everything here runs on the models' thread. Values, events and arguments travel as copies, so
// they hold plain values only. A maker may also return a behaviour alone, or a promise: a model
// whose value is the promise's outcome.
//
// An event that takes time returns its promise: it is carried out to its end, also when the screen
// or the whole program closes meanwhile. So is what changes something and is opened as a sub-model,
// a `Running<T>`. (What only this screen wants, such as a report, is attached to the model
// instead.) The screen doesn't hear how an event went. A failure, thrown or returned, goes to the
// log; what the user has to know is posted to the queue of pending errors.

#include <functional>
#include <map>
#include <string>

#include "core/Usage.h"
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
  template <class... T>
  ModelSource(const Running<T...>& work) : promise(work), isWork(true) {}

  Ref<HxModel> model;
  AnyPromise promise;   // without a model
  bool isWork = false;  // which has to be carried out
};

/// Makes a model of the arguments with which it is opened.
using ModelMaker = Described<ModelSource>;
/// Handles an event. It gives what is still to be done, if anything.
using EventHandler = Described<Promise<void>>;

/// What a model can be sent, and what can be opened from it, by name.
class ModelMembers {
 public:
  std::map<std::string, EventHandler, std::less<>> events;
  std::map<std::string, ModelMaker, std::less<>> models;

  /// Handles an event, in place of an earlier handler. It returns nothing, an Outcome or a promise.
  template <Callback F>
  void onEvent(CallText<std::type_identity_t<F>> call, Purpose purpose, F handler) {
    add(events, EventHandler(call, purpose, std::move(handler)));
  }
  /// Makes the sub-models of a selector.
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
  /// Ends the value and forgets handlers and makers.
  void onClose() override;
};

template <std::derived_from<BehaviorNode> T>
ModelSource::ModelSource(const NodeRef<T>& valueB) : model(make<HxModel>(valueB)) {}

}  // namespace talvo
