#include "service/LocalService.h"

#include "core/Inbox.h"
#include "core/Mutex.h"
#include "platform/Threads.h"
#include "runtime/workers/HxMessagingProcessor.h"

namespace talvo::cloud {

/// Keeps requests until the service's thread is ready, and passes them on.
struct LocalService::Relay : std::enable_shared_from_this<Relay> {
  Relay(Process& process, Service::Options options)
      : process(process), options(std::move(options)) {}

  void serve(HttpRequest request, HttpAnswer answer) {
    Lock lock(mutex);
    if (!handler) {
      waiting.emplace_back(std::move(request), std::move(answer));
      return;
    }
    HttpHandler ready = handler;
    lock.unlock();
    ready(std::move(request), std::move(answer));
  }

  // On the service's own thread.

  void begin() {
    Inbox<std::monostate> reopening(
        "cloud::LocalService::open",
        [relay = shared_from_this()](std::monostate) { relay->open(); });
    retryOpening = reopening.sender();
    open();
    Inbox<std::monostate> ending("cloud::LocalService",
                                 [](std::monostate) { Universe::current().requestEnd(); });
    Lock lock(mutex);
    end = ending.sender();
    if (isEnding) end({});
  }
  /// Opens the service. If that fails, as on a full disk, each request gets an error and makes the
  /// thread try again.
  void open() {
    if (isOpen) return;
    HttpHandler made;
    try {
      made = make<Service>(options)->handler();
      isOpen = true;
    } catch (const Error& error) {
      if (!handler) process.print("There is no cloud service now: " + error.message());
      made = [retry = retryOpening](const HttpRequest&) {
        retry({});
        return emptyAnswer(503);
      };
    }
    Lock lock(mutex);
    for (auto& [request, answer] : std::exchange(waiting, {}))
      made(std::move(request), std::move(answer));
    handler = std::move(made);
  }

  Process& process;
  const Service::Options options;
  Mutex mutex;
  bool hasThread GUARDED_BY(mutex) = false;
  bool isEnding GUARDED_BY(mutex) = false;
  std::vector<std::pair<HttpRequest, HttpAnswer>> waiting GUARDED_BY(mutex);
  HttpHandler handler GUARDED_BY(mutex);
  std::function<void(std::monostate)> end GUARDED_BY(mutex);
  // Only for the service's own thread.
  std::function<void(std::monostate)> retryOpening;
  bool isOpen = false;
};

namespace {

/// Returns whether a URL has a host name under ".localhost".
bool isInside(const std::string& url) {
  std::string origin = originOf(url);
  std::string_view host = std::string_view(origin).substr(0, origin.rfind(':'));
  return origin.ends_with(".localhost") || host.ends_with(".localhost");
}

}  // namespace

LocalService::LocalService(Process& process, Service::Options options,
                           std::shared_ptr<HxHttpClientImp_native> others)
    : others_(std::move(others)), relay_(std::make_shared<Relay>(process, std::move(options))) {
  HxMessagingProcessor::whenAllHaveEnded(process, [relay = relay_] {
    Lock lock(relay->mutex);
    relay->isEnding = true;
    if (relay->end) relay->end({});
  });
}

std::shared_ptr<void> LocalService::getOrPut(HttpRequest request, Options options,
                                             std::function<void(Event)> handler) {
  if (!isInside(request.url))
    return others_->getOrPut(std::move(request), options, std::move(handler));

  {
    Lock lock(relay_->mutex);
    if (!std::exchange(relay_->hasThread, true))
      relay_->process.platform<Threads>().start("cloud service",
                                                [relay = relay_] { relay->begin(); });
  }
  auto wanted = std::make_shared<std::function<void(Event)>>(std::move(handler));
  relay_->serve(std::move(request), [options, weak = std::weak_ptr(wanted)](HttpResponse response) {
    auto report = weak.lock();
    if (!report) return;
    size_t size = response.body.view().size();
    if (options.wantDownloadProgress) (*report)(Progress{size, size});
    (*report)(std::move(response));
  });
  return wanted;
}

}  // namespace talvo::cloud
