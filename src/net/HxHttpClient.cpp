#include "net/HxHttpClient.h"

#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "net/HxHttpClientImp.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/diagnostics/HxDiagnosticLogRingBuffer.h"
#include "runtime/workers/HxRateLimiters.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr size_t kRequests = 5;  // at a time, in each queue

/// The HTTP client of one thread: its queues and its statistics.
class Client final : public ModuleState {
 public:
  Client() {
    HxDiagnosticLog::addLogSectionFunc([this] {
      return LogSection{
          .name = "HTTP Client : " + Universe::current().name(),
          .id = "HxHttpClient-" + HxDiagnosticLog::threadInId(),
          .weight = 400,
          .body = Table{{"connections", Table::list(connections.visualize("boxAndWhisker"))},
                        {"timings", Table::list(timings.visualize("boxAndWhisker"))},
                        {"totalHttpTime", totalHttpTime}},
          .outputForAutomation = true};
    });
  }
  static Client& current() { return Universe::current().state<Client>(); }

  const Ref<HxRateLimiter>& limiterOf(HxHttpClient::Queue queue) const {
    using enum HxHttpClient::Queue;
    return queue == newestFirst ? lifo : queue == high ? pair.high : queue == low ? pair.low : fifo;
  }

  void releaseObjects() override {
    worker = nullptr;
    uploads = fifo = lifo = nullptr;
    pair = {};
  }

  Ref<HxWorkerThread> worker = make<HxWorkerThread>("HxHttpClientImp");
  Ref<HxRateLimiter> uploads =
      HxRateLimiters::makeRateLimiter(HxQueueing::Order::oldestFirst, kRequests);
  Ref<HxRateLimiter> fifo =
      HxRateLimiters::makeRateLimiter(HxQueueing::Order::oldestFirst, kRequests);
  Ref<HxRateLimiter> lifo =
      HxRateLimiters::makeRateLimiter(HxQueueing::Order::newestFirst, kRequests);
  HxRateLimiters::Pair pair =
      HxRateLimiters::makeDualRateLimiters(HxQueueing::Order::oldestFirst, kRequests);

  Log& log = LkLogging::log("HxHttpClient");
  HxDiagnosticLogRingBuffer connections{{.titles = {"uploadsRequested", "uploadsDispatched",
                                                    "downloadsRequested", "downloadsDispatched"},
                                         .accumulate = true}};
  HxDiagnosticLogRingBuffer timings{{.titles = {"GET", "PUT"}}};
  double totalHttpTime = 0;
};

/// One request, from its queue to its result.
class RequestPromiseResolver final : public PromiseResolver {
 public:
  RequestPromiseResolver(Ref<HxRateLimiter> limiter, std::string_view url, HttpOptions options,
                         Value data)
      : limiter_(std::move(limiter)),
        isUpload_(limiter_ == Client::current().uploads),
        hasBody_(!data.isAbsent()),
        unsent_(HxHttpClientImp::getOrPut(url, options, data)) {
    count(1, 0);
  }
  std::string_view className() const noexcept override { return "RequestPromiseResolver"; }
  Behavior<double, double> progressB() const { return progress_; }

  void startResolution(double) override {
    if (std::exchange(isQueued_, true)) return;
    limiter_->enqueueTask([weak = Weak(this)] {
      if (Ref<RequestPromiseResolver> self = weak.lock()) self->dispatch();
    });
  }

 protected:
  void onClose() override {
    count(-1, messages_ ? -1 : 0);
    Client& client = Client::current();
    double seconds = HxTimer::now() - created_;
    client.timings.add({hasBody_ ? 0 : seconds, hasBody_ ? seconds : 0});
    client.totalHttpTime += seconds;
    if (messages_) {
      messages_->close();
      limiter_->finishedTask(this);
    }
    progress_->close();
  }

 private:
  void count(int requested, int dispatched) const {
    Values none{0, 0};
    Values changes{requested, dispatched};
    Values row = isUpload_ ? changes : none;
    row.append(isUpload_ ? none : changes);
    Client::current().connections.add(std::move(row));
  }

  void dispatch() {
    if (hasBeenOrWillBeClosed()) return;
    if (!canResolvePromise()) return close();
    limiter_->startedTask(this);
    count(0, 1);
    messages_ = Client::current().worker->requestE(std::move(unsent_));
    auto resolve = [weak = Weak(this)](Outcome outcome) {
      Ref<RequestPromiseResolver> self = weak.lock();
      if (self && self->canResolvePromise()) self->resolvePromise(std::move(outcome));
    };
    messages_->onDataE([this, resolve](std::string_view kind, Args values) {
      if (kind == "progress") progress_.set(values[0].number(), values[1].number());
      if (kind == "result") resolve(Outcome(values[0].text(), values.from(1)));
    });
    messages_->onErrorE([resolve](std::string_view message) { resolve(Outcome::error(message)); });
    messages_->onDoneE([resolve] { resolve(Outcome::error("unexpected termination")); });
  }

  const Ref<HxRateLimiter> limiter_;
  const bool isUpload_;
  const bool hasBody_;
  const double created_ = HxTimer::now();
  Asked<Event> unsent_;
  bool isQueued_ = false;
  Event messages_;  // of the worker, once the request has been sent
  const Variable<double, double> progress_{0, 0};
};

HttpDownload send(const Ref<HxRateLimiter>& limiter, std::string_view url, HttpOptions options,
                  Value data) {
  auto resolver = make<RequestPromiseResolver>(limiter, url, std::move(options), std::move(data));
  return {HttpResult(
              LkPromises::promiseForResolverP(resolver, {.retained = true, .closeTarget = true})),
          resolver->progressB()};
}

}  // namespace

HttpDownload HxHttpClient::getP(std::string_view url, HttpOptions options, Queue queue) {
  Client& client = Client::current();
  client.log.debug("getP( url = %s, options = %s )", urlForLog(url), options.toLog());
  return send(client.limiterOf(queue), url, std::move(options), {});
}

HttpResult HxHttpClient::putP(std::string_view url, const Value& data, HttpOptions options) {
  if (!data.isAbsent() && !data.isText() && !data.as<DataBlob>())
    throw Error("HxHttpClient.putP: expected a text or a data blob, got " +
                std::string(data.kindName()));
  if (options.requestMethod.empty()) options.requestMethod = "PUT";
  Client& client = Client::current();
  client.log.debug("putP( url = %s, options = %s )", urlForLog(url), options.toLog());
  return send(client.uploads, url, std::move(options), data);
}

bool HxHttpClient::responseMatchesContentType(const Value& info, std::string_view contentType) {
  if (!info.isTable()) return false;
  const Value& type = info.table()["Content-Type"];
  return type.isText() && LkStringUtils::getBaseContentType(type.text()) == contentType;
}

bool HxHttpClient::responseContentTypeIsJson(const Value& info) {
  return responseMatchesContentType(info, "application/json");
}

}  // namespace talvo
