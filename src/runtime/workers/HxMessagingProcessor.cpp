#include "runtime/workers/HxMessagingProcessor.h"

#include <map>

#include "core/HxTimer.h"
#include "core/ModuleRegistry.h"
#include "core/Mutex.h"
#include "core/Universe.h"
#include "platform/Threads.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/ProcessEnding.h"

namespace talvo {

namespace {

/// The workers of a process.
class Workers {
 public:
  explicit Workers(Process& process) : process_(process), ending_(process) {
    process.whenEnding([this] {
      Lock lock(mutex());
      ending_.begin();
    });
  }

  std::shared_ptr<Worker> addClient(const std::string& id) {
    Lock lock(mutex());
    std::shared_ptr<Worker> worker = workerFor(id);
    ++worker->clients;
    if (isOn(*worker)) ++worker->ownClients;
    return worker;
  }

  void removeClient(Worker& worker) {
    Lock lock(mutex());
    if (isOn(worker)) --worker.ownClients;
    if (--worker.clients == 0) worker.release();
  }

  void retire(Worker& worker) {
    Lock lock(mutex());
    worker.isRetired = true;
  }
  bool isRetired(const Worker& worker) {
    Lock lock(mutex());
    return worker.isRetired;
  }

  void whenAllHaveEnded(std::function<void()> action) {
    Lock lock(mutex());
    ending_.whenAllHaveEnded(std::move(action));
  }

 private:
  /// The workers of one id. The first one has the thread; the others wait until it has ended.
  using WorkerQueue = std::deque<std::shared_ptr<Worker>>;

  /// Whether the calling thread is the worker's own.
  static bool isOn(const Worker& worker) { return Universe::current().name() == worker.id; }

  Mutex& mutex() __attribute__((lock_returned(kAllWorkers))) { return mutex_; }

  std::shared_ptr<Worker> workerFor(const std::string& id) REQUIRES(kAllWorkers) {
    auto found = workers_.find(id);
    if (found != workers_.end() && !found->second.back()->isRetired) return found->second.back();
    auto worker = std::make_shared<Worker>(id);
    if (ending_.isTooLateToStart()) {
      worker->orphanRequests();
    } else if (found == workers_.end()) {
      start(worker);
      workers_[id] = {worker};
      ending_.advance();
    } else {
      found->second.push_back(worker);
    }
    return worker;
  }

  void start(const std::shared_ptr<Worker>& worker) REQUIRES(kAllWorkers) {
    process_.platform<Threads>().start(
        worker->id, [this, worker] { begin(worker); }, [this, id = worker->id] { ended(id); });
    ending_.started(worker);
  }

  /// Ends the calling thread, which is the worker's.
  static void end(Worker& worker) REQUIRES(kAllWorkers) {
    worker.isRetired = worker.isEnding = true;
    Universe::current().requestEnd();
  }

  // These functions run on the worker's thread.

  void begin(const std::shared_ptr<Worker>& worker) {
    HxRequestDispatcher::serveThisThread();
    ModuleRegistry::beginThread();
    Universe& universe = Universe::current();
    universe.addMessageHandler(Message::Kind::release, [this, worker](Message&) {
      handleRelease(worker);
      endWhenDone(worker);
    });
    worker->open(universe.mailbox());
    try {
      loadInitModule(worker->id);
    } catch (...) {
      process_.print("Worker " + worker->id + " failed to start: " + currentErrorMessage());
      Lock lock(mutex());
      end(*worker);
    }
  }

  static void loadInitModule(std::string_view id) {
    constexpr std::string_view kSeparator = " :: ";
    size_t end = id.find(kSeparator);
    const Module& module = ModuleRegistry::load(id.substr(0, end));
    const Function* init = module.function("initMessageProcessor");
    if (!init) return;
    (*init)(end == id.npos ? Value() : Value(id.substr(end + kSeparator.size())));
  }

  /// Ends the worker when all its requests are answered, if it has no clients. If more `release`
  /// messages are on their way, the last of them decides.
  void endWhenDone(const std::shared_ptr<Worker>& worker) {
    using enum HxRequestDispatcher::Cancelable;
    HxRequestDispatcher::whenAllAreAnswered(yes, [this, worker] {
      Lock lock(mutex());
      if (worker->clients == 0 && worker->releases == 0) end(*worker);
    });
    // If the process is ending, requests that can be canceled don't keep the worker running.
    HxRequestDispatcher::whenAllAreAnswered(no, [this, worker] {
      Lock lock(mutex());
      if (worker->releases > 0) return;
      ending_.answered(*worker, Universe::current().messagesDelivered());
      if (ending_.mustEnd(*worker)) end(*worker);
      ending_.advance();
    });
  }

  void handleRelease(const std::shared_ptr<Worker>& worker) {
    {
      Lock lock(mutex());
      --worker->releases;
      if (!ending_.startTimeLimit(*worker)) return;
    }
    HxTimer::afterDelayDo(ProcessEnding::kTimeLimit, [this, worker] {
      Lock lock(mutex());
      ending_.reportUnfinished(*worker);
      end(*worker);
    });
  }

  /// Called when the worker's thread has gone, on any thread. Starts the next worker with this id
  /// that is needed.
  void ended(const std::string& id) {
    Lock lock(mutex());
    WorkerQueue& queue = workers_.at(id);
    ending_.ended(*queue.front());
    do queue.pop_front();
    while (!queue.empty() && !startNext(queue.front()));
    if (queue.empty()) workers_.erase(id);
    ending_.advance();
  }

  bool startNext(const std::shared_ptr<Worker>& worker) REQUIRES(kAllWorkers) {
    try {
      if (worker->clients > 0 || worker->hasWork()) return start(worker), true;
    } catch (...) {
      process_.print("Worker " + worker->id + " can't start again: " + currentErrorMessage());
    }
    worker->orphanRequests();
    return false;
  }

  Process& process_;
  Mutex mutex_;
  std::map<std::string, WorkerQueue> workers_ GUARDED_BY(kAllWorkers);
  ProcessEnding ending_ GUARDED_BY(kAllWorkers);
};

Workers& workers() { return Universe::current().process().shared<Workers>(); }

}  // namespace

Ref<HxMessagingProcessor> HxMessagingProcessor::createForId(std::string_view id) {
  return make<HxMessagingProcessor>(id == ":self:" ? nullptr
                                                   : workers().addClient(std::string(id)));
}

HxMessagingProcessor::~HxMessagingProcessor() {
  if (worker_) workers().removeClient(*worker_);
}

void HxMessagingProcessor::retire() {
  if (worker_) workers().retire(*worker_);
}

void HxMessagingProcessor::whenAllHaveEnded(Process& process, std::function<void()> action) {
  process.shared<Workers>().whenAllHaveEnded(std::move(action));
}

bool HxMessagingProcessor::isRetired() const { return worker_ && workers().isRetired(*worker_); }

void HxMessagingProcessor::send(Message message) {
  if (worker_) {
    worker_->send(std::move(message));
  } else {
    HxRequestDispatcher::serveThisThread();
    Universe::current().mailbox()->post(std::move(message));
  }
}

}  // namespace talvo
