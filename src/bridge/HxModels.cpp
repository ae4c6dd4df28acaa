#include "bridge/HxModels.h"

#include <algorithm>
#include <unordered_map>

#include "bridge/DeltaCodec.h"
#include "bridge/DwUtils.h"
#include "core/HxUnknown.h"
#include "core/LkLogging.h"
#include "core/Universe.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

// The screens' side.

namespace {

/// The last number that any thread has given to a model.
struct ModelNumbers {
  std::atomic<uint64_t> last = 0;
};

// The values of these messages are never logged: they may hold the user's token or a password.
constexpr const char* kOpen = "HxModels_openModel";
constexpr const char* kOpenSubModel = "HxModels_openSubModel";
constexpr const char* kEvent = "HxModels_receiveEvent";
constexpr const char* kClose = "HxModels_closeModel";
constexpr Ask<Table(uint64_t number)> kMembers{"HxModels_members"};
constexpr const char* kCheckEvent = "HxModels_checkEvent";

}  // namespace

/// The connection from the screens' thread to one model. The handle, its behaviours and sub-models
/// hold it. When the last of them has gone, it tells the worker to close the model.
class HxModelHandle::Connection final : public Closeable {
 public:
  Connection(Ref<HxWorkerThread> worker, AnyBehavior parent, uint64_t number)
      : worker(std::move(worker)), number(number), parent_(std::move(parent)) {}
  ~Connection() override {
    if (!hasBeenOrWillBeClosed()) onClose();
  }
  std::string_view className() const noexcept override { return "HxModelHandle::Connection"; }

  void send(const char* message, const Values& values) const {
    worker->requestP(MessageName::secret(message), values)->runUntilDone();
  }

  const Ref<HxWorkerThread> worker;
  const uint64_t number;

 protected:
  void onClose() override {
    send(kClose, {number});
    parent_ = nullptr;
  }

 private:
  AnyBehavior parent_;  // stays open at least as long as this model
};

Ref<HxModelHandle> HxModelHandle::open(const Ref<HxWorkerThread>& worker, const AnyBehavior& parent,
                                       const char* message, const Values& values) {
  uint64_t number = ++Universe::current().process().shared<ModelNumbers>().last;
  Values numbered{number};
  numbered.append(values);
  // Dropping the event of updates doesn't close the model. It closes when the connection sends the
  // close message, after everything that was posted before.
  Event updates = worker->requestE(MessageName::secret(message), std::move(numbered));

  auto handle = make<HxModelHandle>();
  handle->connection_ = make<Connection>(worker, parent, number);
  handle->value_ =
      updates->mapE([codec = DeltaCodec()](Args sent) mutable { return codec.decode(sent); })
          ->holdB(HxUnknown::value());
  handle->value_->keepAndClose(handle->connection_);
  return handle;
}

void HxModelHandle::onClose() {
  value_->close();
  value_ = nullptr;
  connection_ = nullptr;
}

void HxModelHandle::checkIsOpen() const {
  if (!connection_) throw Error("HxModelHandle: the model has been closed");
}

AnyBehavior HxModelHandle::valueB(Packed startingValue) {
  checkIsOpen();
  Behavior value = value_->filterB([](Value first) { return HxUnknown::isKnown(first); },
                                   std::move(startingValue));
  value->addCloseTarget(value_.get());
  return value;
}

void HxModelHandle::postEvent(std::string_view name, Values arguments) {
  checkIsOpen();
  Values values{connection_->number, name};
  values.append(arguments);
  static_cast<void>(PlainValues(values));  // raises an Error for what can't be sent
  connection_->send(kEvent, values);
}

Promise<Table> HxModelHandle::membersP() {
  checkIsOpen();
  return connection_->worker->requestP(kMembers(connection_->number));
}

Promise<void> HxModelHandle::checkEventP(std::string_view name, Values arguments) {
  checkIsOpen();
  Values values{connection_->number, name};
  values.append(arguments);
  return Promise<void>(connection_->worker->requestP(MessageName::secret(kCheckEvent), values));
}

Ref<HxModelHandle> HxModelHandle::openModel(std::string_view selector, Values arguments) {
  checkIsOpen();
  Values values{connection_->number, selector};
  values.append(arguments);
  return open(connection_->worker, value_, kOpenSubModel, values);
}

Ref<HxModelHandle> HxModels::openModel(std::string_view specification, Values arguments) {
  if (!worker_) throw Error("HxModels has been closed");
  Values values{specification};
  values.append(arguments);
  return HxModelHandle::open(worker_, nullptr, kOpen, values);
}

// The models' side.

namespace {

class OpenModel final : public Closeable {
 public:
  OpenModel(ModelSource source, std::string_view name, Ref<OpenModel> parent)
      : source_(std::move(source)), name_(name), parent_(std::move(parent)) {
    if (source_.model && !source_.model->valueB) throw Error("valueB should be a behavior");
    if (!source_.model && !source_.promise) throw Error("There is no such model now");
  }
  std::string_view className() const noexcept override { return "OpenModel"; }

  /// Returns the answer with which the model's handle gets the model's value.
  Answer answer() {
    if (source_.isWork) return resultOfWork();
    AnyBehavior value;
    if (source_.model) {
      value = source_.model->valueB;
    } else if (source_.promise->isCanceled()) {
      value = LkReactive::constantB(HxUnknown::value());
    } else {
      value = LkReactivePromiseBridge::promiseToBehavior(source_.promise, HxUnknown::value());
    }
    Event updates =
        value->mapB([codec = DeltaCodec()](Args now) mutable { return codec.encode(now); });
    // A model without events and sub-models has nothing left when its value has ended.
    if (source_.model && source_.model->events.empty() && source_.model->models.empty())
      end_ = value->onDoneE([this] { close(); });
    return updates;
  }

  /// Calls the handler of an event. Returns the promise of the work that isn't done yet, or null.
  AnyPromise receiveEvent(std::string_view event, Args values) {
    Log& log = LkLogging::log("HxModels");
    if (!source_.model) {
      log.warn("No event support in promise-based model " + name_ + ". Received " +
               std::string(event) + ".");
      return nullptr;
    }
    auto found = source_.model->events.find(event);
    if (found == source_.model->events.end()) {
      log.warn("No event handler for model " + name_ + " for event: " + std::string(event));
      return nullptr;
    }
    auto report = [&log, what = "Event " + std::string(event) + " of model " + name_ + " failed: "](
                      const std::string& reason) { log.error(what + reason); };
    EventHandler handler = found->second;
    try {
      AnyPromise rest = handler(values);
      if (!rest) return rest;
      changeBusy(1);
      return rest->observeP([report, self = Ref(this)](const Outcome& outcome) {
        if (outcome.isError()) report(outcome.message());
        self->changeBusy(-1);
      });
    } catch (...) {
      report(currentErrorMessage());
      return nullptr;
    }
  }

  /// Closes the model as soon as no event of it or of its sub-models is being carried out: their
  /// work needs the model, and those from which it was opened.
  void closeWhenDone() {
    if (busy_ == 0) return close();
    isToClose_ = true;
  }

  ModelSource openModel(std::string_view selector, Args values) {
    if (!source_.model)
      throw Error("No submodel support for promise-based model " + name_ + ": " +
                  std::string(selector));
    auto found = source_.model->models.find(selector);
    if (found == source_.model->models.end())
      throw Error("No submodel support for selector " + std::string(selector));
    ModelMaker maker = found->second;
    return maker(values);
  }

  Table members() const {
    if (!source_.model) return Table{{"events", Table()}, {"models", Table()}};
    return Table{{"events", describe(source_.model->events)},
                 {"models", describe(source_.model->models)}};
  }

  void checkEvent(std::string_view event, Args values) const {
    if (!source_.model) throw Error("The model takes no events");
    auto found = source_.model->events.find(event);
    if (found == source_.model->events.end())
      throw Error("There is no event " + std::string(event));
    if (std::string misfit = found->second.usage.misfitOf(values); !misfit.empty())
      throw Error(misfit);
  }

 protected:
  void onClose() override {
    if (end_) end_->close();
    if (source_.model) source_.model->close();
  }

 private:
  static Table describe(const auto& members) {
    Table result;
    for (auto& [name, member] : members)
      result.set(name, Table::list({member.usage.toText(), member.usage.purpose}));
    return result;
  }

  /// Returns the outcome of work as a promise, not as a behaviour: a worker that ends waits until
  /// its promises have resolved. If the work is canceled, the model's value stays unknown.
  AnyPromise resultOfWork() {
    changeBusy(1);
    auto [result, resolver] = LkPromises::promiseP();
    auto finish = [self = Ref(this), resolver](const Outcome& outcome) {
      self->changeBusy(-1);
      if (outcome.isError()) return resolver->resolve(outcome);
      const Values value(outcome.isData() ? outcome.values() : HxUnknown::value());
      resolver->resolve(Outcome("data", DeltaCodec().encode(value)));
    };
    source_.promise->whenResolvedDo(std::move(finish))->runUntilDone();
    return result;
  }

  void changeBusy(int change) {
    Ref<OpenModel> alive(this);
    busy_ += change;
    if (parent_) parent_->changeBusy(change);
    if (busy_ == 0 && isToClose_) close();
  }

  ModelSource source_;
  const std::string name_;
  const Ref<OpenModel> parent_;
  int busy_ = 0;  // unfinished events of this model and its sub-models
  bool isToClose_ = false;
  Event end_;
};

/// The models that are open on this thread.
struct OpenModels final : ModuleState {
  static OpenModels& current() { return Universe::current().state<OpenModels>(); }
  void releaseObjects() override {
    byNumber.clear();
    makers.clear();
  }

  OpenModel& find(uint64_t number) {
    auto found = byNumber.find(number);
    if (found == byNumber.end()) throw Error("The model has been closed");
    return *found->second;
  }

  Answer open(uint64_t number, ModelSource source, std::string_view name,
              const Ref<OpenModel>& parent = nullptr) {
    auto model = make<OpenModel>(std::move(source), name, parent);
    byNumber.emplace(number, model);
    return model->answer();
  }

  std::unordered_map<uint64_t, Ref<OpenModel>> byNumber;
  std::vector<ModelMaker> makers;
};

ModelSource makeModel(std::string_view specification, Args arguments) {
  constexpr std::string_view kWith = " | ";
  size_t bar = specification.find(kWith);
  std::string_view name = specification.substr(0, bar);
  const auto& makers = OpenModels::current().makers;
  auto maker = std::ranges::find(makers, name, [](auto& maker) { return maker.usage.name(); });
  ModelSource source = maker != makers.end()
                           ? (*maker)(arguments)
                           : DwUtils::asModel(DwUtils::hostFunction(name, "model")(arguments)[0]);
  if (bar != specification.npos)
    DwUtils::hostFunction(specification.substr(bar + kWith.size()))(Value(source.model));
  return source;
}

}  // namespace

void HxModels::serveModels(std::vector<ModelMaker> makers) {
  OpenModels::current().makers = std::move(makers);
  // These messages are handled even if the sender has dropped the request: events that were posted
  // before a close still have to be carried out.
  HxRequestDispatcher::onMessageNoCancel(kOpen, [](uint64_t number, std::string_view specification,
                                                   Args arguments) {
    return OpenModels::current().open(number, makeModel(specification, arguments), specification);
  });
  HxRequestDispatcher::onMessageNoCancel(
      kOpenSubModel,
      [](uint64_t number, uint64_t parent, std::string_view selector, Args arguments) {
        OpenModels& models = OpenModels::current();
        const Ref<OpenModel> above(&models.find(parent));
        Answer answer = models.open(number, above->openModel(selector, arguments), selector, above);
        above->addCloseTarget(models.byNumber[number]);
        return answer;
      });
  HxRequestDispatcher::onMessageNoCancel(
      kEvent, [](uint64_t number, std::string_view name, Args values) {
        AnyPromise rest = OpenModels::current().find(number).receiveEvent(name, values);
        return rest ? Answer(rest) : Answer();
      });
  HxRequestDispatcher::onMessage(kCheckEvent,
                                 [](uint64_t number, std::string_view name, Args values) {
                                   OpenModels::current().find(number).checkEvent(name, values);
                                 });
  HxRequestDispatcher::onMessage(
      kMembers, [](uint64_t number) { return OpenModels::current().find(number).members(); });
  HxRequestDispatcher::onMessageNoCancel(kClose, [](uint64_t number) {
    auto& byNumber = OpenModels::current().byNumber;
    auto found = byNumber.find(number);
    if (found == byNumber.end()) return;
    Ref<OpenModel> model = found->second;
    byNumber.erase(found);
    model->closeWhenDone();
  });
}

}  // namespace talvo
