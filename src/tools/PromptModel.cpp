#include "tools/PromptModel.h"

#include "core/HxUnknown.h"
#include "core/ModuleRegistry.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "tools/DidYouMean.h"
#include "tools/ScriptEngine.h"

namespace talvo {

namespace {

std::vector<std::string> namesOf(const Table& members) {
  std::vector<std::string> names;
  for (auto [name, usage] : members) names.push_back(name.toText());
  return names;
}

/// What stands behind the dot in a script.
Value member(const Ref<PromptModel>& model, const std::string& name) {
  if (name == "value") return model->value();
  if (!model->events[name].isTable()) {
    std::vector<std::string> names = namesOf(model->events);
    names.insert(names.end(), {"value", "open", "close"});
    throw Error("The " + model->toText() + " has no event " + name + didYouMean(name, names));
  }
  return ScriptEngine::current().waiting(Function(
      [name](Ref<PromptModel> target, Args arguments) { return target->sendP(name, arguments); }));
}

}  // namespace

PromptModel::PromptModel(std::string name, Ref<HxModelHandle> handle, Listener listener,
                         Ref<PromptModel> parent)
    : name(std::move(name)),
      parent_(std::move(parent)),
      handle_(std::move(handle)),
      listener_(std::move(listener)),
      value_(handle_->valueB(HxUnknown::value())),
      changes_(value_->onDataE([this] { tell(); })) {
  changes_->onErrorE([this] { tell(); });
  mustClose();
}

void PromptModel::tell() {
  if (isOpen_) listener_(*this);
}

void PromptModel::onClose() {
  changes_->close();
  handle_->close();
}

AnyPromise PromptModel::openP(std::string name, Ref<HxModelHandle> handle, Listener listener,
                              Ref<PromptModel> parent) {
  auto model =
      make<PromptModel>(std::move(name), std::move(handle), std::move(listener), std::move(parent));
  return LkReactivePromiseBridge::behaviorToPromise(
             model->value_, [](Value first) { return HxUnknown::isKnown(first); })
      ->mapDataP([model] { return model->handle_->membersP(); })
      ->mapP([model](const Outcome& members) -> Resolution {
        if (model->value_->isErrorNow()) return Outcome::error(model->value_->errorNow());
        if (members.isData()) {  // not of a model that had but one value, and has closed
          model->events = members[0].table()["events"].table();
          model->models = members[0].table()["models"].table();
        }
        model->isOpen_ = true;
        model->tell();
        return Outcome::data(model);
      });
}

Value PromptModel::value() const {
  if (value_->isErrorNow()) throw Error(value_->errorNow());
  return value_->valueNow();
}

AnyPromise PromptModel::openP(std::string_view selector, Args arguments) {
  if (!models[selector].isTable())
    throw Error("The " + toText() + " has no sub-model " + std::string(selector) +
                didYouMean(selector, namesOf(models)));
  return openP(std::string(selector), handle_->openModel(selector, Values(arguments)), listener_,
               Ref(this));
}

AnyPromise PromptModel::sendP(std::string_view event, Args arguments) {
  return handle_->checkEventP(event, Values(arguments))
      ->mapDataP([model = Ref(this), event = std::string(event), arguments = Values(arguments)] {
        model->handle_->postEvent(event, arguments);
        return Values();
      });
}

void PromptModel::addTo(ModuleRegistry& registry) {
  registry.add("PromptModel", [](Module& module) {
    module.functions.emplace("__index", Function(member));
    module.functions.emplace("close", Function([](Ref<PromptModel> model) { model->close(); }));
    module.functions.emplace(
        "open", ScriptEngine::current().waiting(
                    Function([](Ref<PromptModel> model, std::string_view selector, Args arguments) {
                      return model->openP(selector, arguments);
                    })));
  });
}

}  // namespace talvo
