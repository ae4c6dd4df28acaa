/*
 * Connects an open model with scripts: reading `model.key` gives the value or a function that
 * sends an event, and `open` and `close` work on the model itself. Opening waits for the first
 * value and then for the lists of events and sub-models; after that the listener hears of the
 * model for the first time. Later changes and errors go to the same listener, which sub-models
 * inherit. Mistakes in a call are answered with an error that names what would fit.
 */
#include "tools/prompt/PromptModel.h"

#include "accounts/ServiceError.h"
#include "core/HxUnknown.h"
#include "core/ModuleRegistry.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "tools/script/DidYouMean.h"
#include "tools/script/ScriptEngine.h"

namespace talvo {

namespace {

std::vector<std::string> namesOf(const Table& members) {
  std::vector<std::string> names;
  for (auto [name, usage] : members) names.push_back(name.toText());
  return names;
}

/// Returns the model before the colon of a call. Raises an Error if there was a dot instead, a
/// common mistake.
Ref<PromptModel> owner(const Value& target, const std::string& name) {
  // In `album.open 'cover'`, Lua passes the text as the first argument, where a colon would have
  // passed the album.
  if (auto* model = target.as<PromptModel>()) return Ref(model);
  throw Error("Put a colon before " + name + ", not a dot");
}

/// Returns the error of a model that can't be opened. Its message may be the whole response of the
/// cloud service; then only the service's reason is kept.
Outcome failure(const std::string& message) {
  // The description is empty if the message isn't such a response; then the message is used
  // unchanged.
  const std::string reason = ServiceError(Value(message)).description;
  return Outcome::error(reason.empty() ? message : reason);
}

/// Returns what a script gets for `model.key`: the value, or a function that sends the event.
Value member(const Ref<PromptModel>& model, const Value& key) {
  const std::string name = key.toText();
  // This comes before the events, so `value` means the current value even if an event has that
  // name.
  if (name == "value") return model->value();
  if (!model->events[name].isTable()) {
    const std::string reason = "The " + model->toText() + " has no event " + name;
    if (model->models[name].isTable())
      throw Error(reason + "; " + name + " is a sub-model: use open(\"" + name + "\")");
    // valueNow() doesn't raise the model's error as value() would, so the script still learns what
    // is wrong with the name.
    const Value now = model->valueB()->valueNow();
    if (now.isTable() && !now.table()[key].isAbsent())
      throw Error(reason + "; " + name + " is in its value: use value." + name);
    std::vector<std::string> names = namesOf(model->events);
    names.insert(names.end(), {"value", "open", "close"});
    throw Error(reason + didYouMean(name, names));
  }
  // The function keeps the name but not the model. It takes the model from the call, which lets
  // owner() notice a dot, and a stored function doesn't keep the model open.
  return ScriptEngine::current().asBlocking(Function([name](const Value& target, Args arguments) {
    return owner(target, name)->sendP(name, arguments);
  }));
}

}  // namespace

// The order of the members in the class matters: value_ is made from handle_, and changes_ from
// value_. The value is unknown until the first one arrives.
PromptModel::PromptModel(std::string name, Ref<HxModelHandle> handle, Listener listener,
                         Ref<PromptModel> parent)
    : name(std::move(name)),
      parent_(std::move(parent)),
      handle_(std::move(handle)),
      listener_(std::move(listener)),
      value_(handle_->valueB(HxUnknown::value())),
      changes_(value_->onDataE([this] { tell(); })) {
  // An error counts as a change, so that it is printed and waiting conditions are checked again.
  changes_->onErrorE([this] { tell(); });
  mustClose();
}

void PromptModel::tell() {
  // Until openP has finished, events and models are still empty, so the listener isn't told of the
  // model yet.
  if (isOpen_) listener_(*this);
}

void PromptModel::onClose() {
  // Closed first, so that closing the handle doesn't reach the listener any more.
  changes_->close();
  handle_->close();
}

// Takes its parameters by value, since a coroutine goes on after its caller's variables are gone.
AnyPromise PromptModel::openP(std::string name, Ref<HxModelHandle> handle, Listener listener,
                              Ref<PromptModel> parent) {
  auto model =
      make<PromptModel>(std::move(name), std::move(handle), std::move(listener), std::move(parent));
  const Outcome first = co_await settled(
      LkReactivePromiseBridge::behaviorToPromise(model->value_, &HxUnknown::isKnown));
  // An outcome that is neither data nor an error is passed on as it is.
  if (!first.isData()) co_return first.isError() ? failure(first.message()) : first;
  const Outcome members = co_await settled(model->handle_->membersP());
  // The model may have got an error while its members were being fetched.
  if (model->value_->isErrorNow()) co_return failure(model->value_->errorNow());
  if (members.isData()) {  // there are none if the model has closed after its first value
    model->events = members[0].table()["events"].table();
    model->models = members[0].table()["models"].table();
  }
  // Set before tell(), which does nothing otherwise. The call is needed because the first value
  // came while the model didn't count as open.
  model->isOpen_ = true;
  model->tell();
  co_return Outcome::data(model);
}

Value PromptModel::value() const {
  if (value_->isErrorNow()) throw Error(value_->errorNow());
  return value_->valueNow();
}

// Raises the error of a model among the arguments if it has one instead of a value.
Values PromptModel::plain(Args arguments) {
  Values values;
  for (const Value& argument : arguments) {
    auto* model = argument.as<PromptModel>();
    values.push(model ? model->value() : argument);
  }
  return values;
}

AnyPromise PromptModel::openP(std::string_view selector, Args arguments) {
  if (!models[selector].isTable())
    throw Error("The " + toText() + " has no sub-model " + std::string(selector) +
                didYouMean(selector, namesOf(models)));
  return openP(std::string(selector), handle_->openModel(selector, plain(arguments)), listener_,
               Ref(this));
}

AnyPromise PromptModel::sendP(std::string_view event, Args arguments) {
  const Values values = plain(arguments);
  // The event is posted after the check has succeeded, so wrong arguments don't reach the model.
  // The callback runs later, so it holds the model and copies the name, whose view may be invalid
  // by then. It returns no values, and the prompt prints nothing for an event.
  return handle_->checkEventP(event, values)
      ->mapDataP([model = Ref(this), event = std::string(event), values] {
        model->handle_->postEvent(event, values);
        return Values();
      });
}

void PromptModel::addTo(ModuleRegistry& registry) {
  registry.add("PromptModel", [](Module& module) {
    // Lua calls __index for a key that it doesn't find otherwise; member() then interprets the
    // key.
    module.functions.emplace("__index", Function(member));
    module.functions.emplace(
        "close", Function([](const Value& target) { owner(target, "close")->close(); }));
    module.functions.emplace(
        "open",
        ScriptEngine::current().asBlocking(Function([](const Value& target, Args arguments) {
          Ref<PromptModel> model = owner(target, "open");
          if (arguments.empty()) throw Error("open takes the name of a sub-model");
          // The first argument names the sub-model, and the others are passed on to it.
          return model->openP(arguments[0].toText(), arguments.from(1));
        })));
  });
}

}  // namespace talvo
