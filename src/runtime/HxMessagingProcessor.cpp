#include "runtime/HxMessagingProcessor.h"

#include <map>

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "platform/Threads.h"
#include "runtime/HxDiagnosticLog.h"
#include "runtime/HxLeakCheck.h"
#include "runtime/HxRequestDispatcher.h"

namespace talvo {

/// One life of a worker thread. Outlives the thread, for whoever still sends to it.
class Worker {
 public:
  explicit Worker(std::string id) : id(std::move(id)) {}

  void send(Message message) {
    Mailbox* mailbox = mailbox_.load(std::memory_order_acquire);
    if (!mailbox) {
      std::scoped_lock lock(mutex_);
      mailbox = mailbox_.load(std::memory_order_relaxed);
      if (!mailbox) {
        waiting_.push_back(std::move(message));
        return;
      }
    }
    mailbox->post(std::move(message));
  }

  /// The thread runs: what waited for it comes first.
  void open(std::shared_ptr<Mailbox> mailbox) {
    std::scoped_lock lock(mutex_);
    for (Message& message : waiting_) mailbox->post(std::move(message));
    waiting_.clear();
    kept_ = std::move(mailbox);
    mailbox_.store(kept_.get(), std::memory_order_release);
  }

  const std::string id;
  unsigned clients = 0;  // guarded by the lock of all workers

 private:
  std::mutex mutex_;
  std::deque<Message> waiting_;
  std::shared_ptr<Mailbox> kept_;
  std::atomic<Mailbox*> mailbox_ = nullptr;
};

namespace {

/// The workers of a process.
class Workers {
 public:
  explicit Workers(Process& process) : process_(process) {}

  std::shared_ptr<Worker> join(const std::string& id) {
    std::scoped_lock lock(mutex_);
    Entry& entry = entries_[id];
    if (!entry.worker) entry.worker = std::make_shared<Worker>(id);
    if (!entry.hasThread) start(entry);
    ++entry.worker->clients;
    return entry.worker;
  }

  void leave(Worker& worker) {
    {
      std::scoped_lock lock(mutex_);
      if (--worker.clients > 0) return;
    }
    worker.send(Message(Message::Kind::release));
  }

 private:
  struct Entry {
    std::shared_ptr<Worker> worker;
    bool hasThread = false;  // perhaps that of the worker before, which is ending
  };

  void start(Entry& entry) {
    process_.use<Threads>().start(
        entry.worker->id, [this, worker = entry.worker] { begin(worker); },
        [this, id = entry.worker->id] { threadEnded(id); });
    entry.hasThread = true;  // the system may have refused one: the next client tries again
  }

  void begin(const std::shared_ptr<Worker>& worker) {
    Universe& universe = Universe::current();
    HxRequestDispatcher::serveThisThread();
    HxDiagnosticLog::takePart();
    HxLeakCheck::takePart();
    universe.addMessageHandler(Message::Kind::release, [this, worker](Message&) {
      HxRequestDispatcher::whenAllAreAnswered([this, worker] { endUnlessJoined(worker); });
    });
    worker->open(universe.mailbox());
    try {
      loadInitModule(worker->id);
    } catch (...) {
      process_.print("Worker " + worker->id + " failed to start: " + currentErrorMessage());
      std::scoped_lock lock(mutex_);
      retire(worker);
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

  void endUnlessJoined(const std::shared_ptr<Worker>& worker) {
    std::scoped_lock lock(mutex_);
    if (worker->clients == 0) retire(worker);
  }

  /// Ends the calling thread; the next client of its id gets another worker.
  void retire(const std::shared_ptr<Worker>& worker) {
    Entry& entry = entries_[worker->id];
    if (entry.worker == worker) entry.worker = nullptr;
    Universe::current().requestEnd();
  }

  void threadEnded(const std::string& id) {
    std::scoped_lock lock(mutex_);
    Entry& entry = entries_[id];
    entry.hasThread = false;
    if (entry.worker) {
      start(entry);
    } else {
      entries_.erase(id);
    }
  }

  Process& process_;
  std::mutex mutex_;
  std::map<std::string, Entry> entries_;
};

Workers& workers() { return Universe::current().process().shared<Workers>(); }

}  // namespace

Ref<HxMessagingProcessor> HxMessagingProcessor::createForId(std::string_view id) {
  return make<HxMessagingProcessor>(id == ":self:" ? nullptr : workers().join(std::string(id)));
}

HxMessagingProcessor::~HxMessagingProcessor() {
  if (worker_) workers().leave(*worker_);
}

void HxMessagingProcessor::send(Message message) {
  if (worker_) {
    worker_->send(std::move(message));
  } else {
    HxRequestDispatcher::serveThisThread();
    Universe::current().mailbox()->post(std::move(message));
  }
}

}  // namespace talvo
