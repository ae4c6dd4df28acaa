#include "runtime/workers/HxWorkerThread.h"

#include <unordered_map>

#include "core/Format.h"
#include "core/LkLogging.h"
#include "core/Universe.h"
#include "reactive/LkReactivePromiseBridge.h"

namespace talvo {

namespace {

constexpr const char* kOrphaned = "Request was orphaned by worker thread";
constexpr const char* kUnknownError = "< Unknown Error >";

/// Receives the answers to a request.
class Recipient {
 public:
  virtual void handleResponse(Message::Status status, std::string_view selector,
                              const Values& values) = 0;

 protected:
  ~Recipient() = default;
};

/// A request that has been sent. It leads the answers to their recipient.
struct SentRequest final : Request {
  SentRequest(std::shared_ptr<Mailbox> client, Recipient* recipient)
      : Request(std::move(client)), recipient(recipient) {}
  Recipient* recipient;  // null once no answer is expected; for the client's thread only
};

/// This thread's processors by worker id. Passes answers to their recipients.
struct Client final : ModuleState {
  explicit Client(Universe& universe)
      : mailbox(universe.mailbox()), log(LkLogging::log("HxWorkerThread :: requestE")) {
    universe.addMessageHandler(Message::Kind::response, [](Message& message) {
      if (Recipient* recipient = static_cast<SentRequest&>(*message.request).recipient)
        recipient->handleResponse(message.status, message.name(), message.values.values());
    });
  }
  static Client& current() { return Universe::current().state<Client>(); }

  const std::shared_ptr<Mailbox> mailbox;
  std::unordered_map<std::string, SharedProcessor*> processors;
  Log& log;
};

/// Sends one request to a worker. Destroying this object cancels the request, unless the last
/// answer has arrived.
class HostRequest {
 public:
  explicit HostRequest(Ref<HxMessagingProcessor> processor) : processor_(std::move(processor)) {}
  HostRequest(const HostRequest&) = delete;
  ~HostRequest() { cancel(); }

  void send(const MessageName& message, Args values, Recipient* recipient) {
    Message request(Message::Kind::request, PlainValues::named(message.name, values));
    request.secret = message.isSecret;
    request.request = sent_ = std::make_shared<SentRequest>(Client::current().mailbox, recipient);
    processor_->send(std::move(request));
  }

  /// Called when the last answer has arrived.
  void finish() noexcept {
    sent_->recipient = nullptr;
    processor_ = nullptr;
  }

  void cancel() {
    if (!sent_ || !sent_->recipient) return;
    sent_->isCanceled = true;
    Message cancel(Message::Kind::cancel);
    cancel.request = sent_;
    processor_->send(std::move(cancel));
    finish();
  }

 private:
  Ref<HxMessagingProcessor> processor_;
  std::shared_ptr<SentRequest> sent_;
};

class RequestPromiseResolver final : public PromiseResolver, private Recipient {
 public:
  RequestPromiseResolver(Ref<HxMessagingProcessor> processor, MessageName message, Values values)
      : unsent_(new Unsent{std::move(message), std::move(values)}),
        request_(std::move(processor)) {}
  std::string_view className() const noexcept override { return "RequestPromiseResolver"; }

  void startResolution(double) override {
    auto unsent = std::move(unsent_);
    if (!unsent) return;
    try {
      request_.send(unsent->message, unsent->values, this);
    } catch (const Error& error) {
      resolvePromise(Outcome::error(error.message()));
    }
  }

 protected:
  void onClose() override { request_.cancel(); }

 private:
  void handleResponse(Message::Status status, std::string_view selector,
                      const Values& values) override {
    // If more answers may follow, this stays unfinished, so that closing cancels the request.
    if (status != Message::Status::update) request_.finish();
    if (status == Message::Status::orphaned) {
      resolvePromise(Outcome::error(kOrphaned));
    } else if (selector == "error") {
      resolvePromise(values[0].isTrue() ? Outcome("error", values) : Outcome::error(kUnknownError));
    } else {
      resolvePromise(Outcome("data", values));
    }
  }

  struct Unsent {
    MessageName message;
    Values values;
  };
  std::unique_ptr<Unsent> unsent_;  // separate, to save memory once it has been sent
  HostRequest request_;
};

/// Posts the answers to `source`, which keeps this object.
class EventRequest final : public Closeable, private Recipient {
 public:
  EventRequest(const SourceEvent& source, const Ref<HxMessagingProcessor>& processor,
               MessageName message)
      : source_(source.get()), message_(std::move(message)), request_(processor) {}
  std::string_view className() const noexcept override { return "EventRequest"; }

  void send(Args values) {
    const Args shown = message_.isSecret ? Args() : values;
    log_.debug("sending requestE( %s, %s, %s )", message_.name, shown[0], shown[1]);
    request_.send(message_, values, this);
  }

 protected:
  void onClose() override { request_.cancel(); }

 private:
  void handleResponse(Message::Status status, std::string_view selector,
                      const Values& values) override {
    SourceEvent source(source_.get());
    if (!source) return;
    constexpr const char* kStatus[] = {"update", "done", "orphaned"};
    const Args shown = message_.isSecret ? Args() : values;
    log_.debug(
        "processing requestE response:\n  message %s\n  requestStatus = %s\n  "
        "statusSelector = %s\n  params = %s, %s, %s, %s",
        message_.name, kStatus[static_cast<size_t>(status)], selector, shown[0], shown[1], shown[2],
        shown[3]);
    if (status != Message::Status::update) request_.finish();
    if (status == Message::Status::orphaned) {
      source->postError(kOrphaned);
    } else if (selector == "error") {
      source->postError(values[0].isTrue() ? values[0] : kUnknownError);
    } else if (status != Message::Status::done || !values.empty()) {
      source->post(values);
    }
    if (status != Message::Status::update) source->close();
  }

  Weak<SourceNode> source_;
  const MessageName message_;
  HostRequest request_;
  Log& log_ = Client::current().log;
};

AnyPromise makeRequestP(const Ref<HxMessagingProcessor>& processor, MessageName message,
                        Values values) {
  return LkPromises::promiseForResolverP(
      make<RequestPromiseResolver>(processor, std::move(message), std::move(values)),
      {.retained = true, .closeTarget = true});
}

}  // namespace

/// The processor that all handles to the same worker share on this thread.
class SharedProcessor final : public Object {
 public:
  static Ref<SharedProcessor> get(const std::string& id) {
    auto& processors = Client::current().processors;
    auto found = processors.find(id);
    // If the worker has failed to start, or has retired, a new processor is needed.
    if (found != processors.end() && !found->second->hasFailed() &&
        !found->second->messaging()->isRetired())
      return Ref<SharedProcessor>(found->second);
    auto made = make<SharedProcessor>(id);
    processors[id] = made.get();
    return made;
  }
  explicit SharedProcessor(const std::string& id)
      : id_(id),
        messaging_(HxMessagingProcessor::createForId(id)),
        ready_(Promise<bool>(makeRequestP(messaging_, "_notifyWhenReady", {}))->runUntilDoneP()) {}
  ~SharedProcessor() override {
    auto& processors = Client::current().processors;
    Client::current().log.debug("closing last reference to MP( %s ) from %s", id_, ":traceback:");
    if (auto found = processors.find(id_); found != processors.end() && found->second == this)
      processors.erase(found);
  }
  std::string_view className() const noexcept override { return "SharedProcessor"; }

  const Ref<HxMessagingProcessor>& messaging() const noexcept { return messaging_; }
  const Promise<bool>& readyP() const noexcept { return ready_; }

 private:
  bool hasFailed() const { return ready_->isResolved() && !ready_->outcome().isData(); }

  const std::string id_;
  const Ref<HxMessagingProcessor> messaging_;
  const Promise<bool> ready_;
};

namespace {

Event makeRequestE(const Ref<HxMessagingProcessor>& processor, MessageName message,
                   const Values& values) {
  SourceEvent source = LkReactive::sourceE();
  auto request = make<EventRequest>(source, processor, std::move(message));
  source->keepAndClose(request);
  Event answers = source->relayE();
  answers->addCloseTarget(source.get());
  request->send(values);
  return answers;
}

std::string idOf(std::string_view name, const Value& argument) {
  if (!argument.isTrue()) return std::string(name);
  return std::string(name) + " :: " + std::string(argument.text());
}

}  // namespace

HxWorkerThread::HxWorkerThread(std::string_view initModuleName, const Value& argument)
    : name_(argument.isText() ? idOf(initModuleName, argument) : initModuleName) {
  if (Universe::current().process().debug()) created_ = HxDebugTraceback::traceback();
  if (initModuleName == ":self:" && !argument.isAbsent())
    throw Error("HxWorkerThread: can not specify optArg when initScriptName is ':self:'");
  if (auto* promise = argument.as<LkPromise>()) {
    loading_ = AnyPromise(promise)->mapDataP([name = name_](Value resolved) -> Resolution {
      if (resolved.isTrue() && !resolved.isText())
        return Outcome::error("HxWorkerThread: optArg promise must resolve to nil or string");
      return Outcome::data(SharedProcessor::get(idOf(name, resolved)));
    });
    loading_
        ->whenResolvedDo([this](const Outcome& outcome) {
          if (outcome.isData()) processor_ = Ref<SharedProcessor>(outcome[0].as<SharedProcessor>());
        })
        ->attachTo(this);
  } else if (argument.isTrue() && !argument.isText()) {
    throw Error("HxWorkerThread: optArg must be nil, string, or promise");
  } else {
    processor_ = SharedProcessor::get(name_);
  }
}

void HxWorkerThread::onClose() {
  loading_ = nullptr;
  processor_ = nullptr;
}

void HxWorkerThread::checkIsOpen(const char* operation) const {
  if (!hasBeenOrWillBeClosed()) return;
  std::string message =
      formatText("HxWorkerThread:%s: thread %s has been closed", operation, name_);
  if (created_)
    message += formatText("\n\ncreated in thread %s\n\ncreated via %s", Universe::current().name(),
                          created_.toText({"HxWorkerThread"}));
  throw Error(message);
}

Promise<bool> HxWorkerThread::threadIsReadyP() {
  checkIsOpen("threadIsReadyP");
  if (processor_) return processor_->readyP();
  return loading_->mapDataP([](Ref<SharedProcessor> processor) { return processor->readyP(); });
}

void HxWorkerThread::retire() {
  checkIsOpen("retire");
  if (processor_) processor_->messaging()->retire();
}

AnyPromise HxWorkerThread::requestP(MessageName message, Values values) {
  checkIsOpen("requestP");
  if (processor_)
    return makeRequestP(processor_->messaging(), std::move(message), std::move(values));
  return loading_->mapDataP(
      [message = std::move(message), values = std::move(values)](Ref<SharedProcessor> processor) {
        return makeRequestP(processor->messaging(), message, values);
      });
}

Event HxWorkerThread::requestE(MessageName message, Values values) {
  checkIsOpen("requestE");
  if (processor_) return makeRequestE(processor_->messaging(), std::move(message), values);
  return LkReactivePromiseBridge::promiseToEvent(loading_)->closingMapSwitchE(
      [message = std::move(message), values = std::move(values)](Ref<SharedProcessor> processor) {
        return makeRequestE(processor->messaging(), message, values);
      });
}

AnyBehavior HxWorkerThread::requestB(MessageName message, Values values, Packed startingValue) {
  return requestE(std::move(message), std::move(values))->closingHoldB(std::move(startingValue));
}

}  // namespace talvo
