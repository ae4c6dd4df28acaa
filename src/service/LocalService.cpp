#include "service/LocalService.h"

#include "core/Inbox.h"
#include "platform/Threads.h"
#include "runtime/workers/HxMessagingProcessor.h"

namespace talvo::cloud {

/// Keeps requests until the service's thread is ready, and passes them on.
struct LocalService::Door : std::enable_shared_from_this<Door> {
  Door(Process& process, Service::Options options)
      : process(process), options(std::move(options)) {}

  void serve(HttpRequest request, HttpAnswer answer) {
    std::unique_lock lock(mutex);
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
    Inbox<std::monostate> looking("cloud::LocalService::open",
                                  [door = shared_from_this()](std::monostate) { door->open(); });
    lookAgain = looking.sender();
    open();
    Inbox<std::monostate> ending("cloud::LocalService",
                                 [](std::monostate) { Universe::current().requestEnd(); });
    std::scoped_lock lock(mutex);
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
      made = [look = lookAgain](const HttpRequest&) {
        look({});
        return emptyAnswer(503);
      };
    }
    std::scoped_lock lock(mutex);
    for (auto& [request, answer] : std::exchange(waiting, {}))
      made(std::move(request), std::move(answer));
    handler = std::move(made);
  }

  Process& process;
  const Service::Options options;
  std::mutex mutex;
  bool hasThread = false;
  bool isEnding = false;
  std::vector<std::pair<HttpRequest, HttpAnswer>> waiting;
  HttpHandler handler;
  std::function<void(std::monostate)> end;
  // Only for the service's own thread.
  std::function<void(std::monostate)> lookAgain;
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
    : others_(std::move(others)), door_(std::make_shared<Door>(process, std::move(options))) {
  HxMessagingProcessor::whenAllHaveEnded(process, [door = door_] {
    std::scoped_lock lock(door->mutex);
    door->isEnding = true;
    if (door->end) door->end({});
  });
}

std::shared_ptr<void> LocalService::getOrPut(HttpRequest request, Options options,
                                             std::function<void(Event)> handler) {
  if (!isInside(request.url))
    return others_->getOrPut(std::move(request), options, std::move(handler));

  {
    std::scoped_lock lock(door_->mutex);
    if (!std::exchange(door_->hasThread, true))
      door_->process.use<Threads>().start("cloud service", [door = door_] { door->begin(); });
  }
  auto wanted = std::make_shared<std::function<void(Event)>>(std::move(handler));
  door_->serve(std::move(request), [options, weak = std::weak_ptr(wanted)](HttpResponse response) {
    auto tell = weak.lock();
    if (!tell) return;
    size_t size = response.body.view().size();
    if (options.wantDownloadProgress) (*tell)(Progress{size, size});
    (*tell)(std::move(response));
  });
  return wanted;
}

}  // namespace talvo::cloud
