#include "runtime/workers/HxMessagingProcessor.h"

#include <algorithm>
#include <map>

#include "core/HxTimer.h"
#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "platform/Threads.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace {
constexpr double kPatience = 5;      // seconds that a worker has to finish when the process ends
constexpr unsigned kQuestions = 20;  // whether all is done, before that counts as chatter
}  // namespace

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

  /// There will be no thread: all that is asked of it is orphaned.
  void giveUp() {
    auto closed = std::make_shared<Mailbox>([] {});
    closed->close();
    open(std::move(closed));
  }

  /// Whether something waits that is worth a thread when all clients have left: who ends makes and
  /// drops handles, perhaps one of itself.
  bool hasWork() {
    std::scoped_lock lock(mutex_);
    return std::ranges::any_of(waiting_, [](const Message& message) {
      return message.kind == Message::Kind::request &&
             !(message.name() == "_notifyWhenReady" && message.request->isCanceled);
    });
  }

  const std::string id;

  // The rest is guarded by the lock of all workers.

  bool isRetired = false;  // and takes no more clients
  bool isEnding = false;   // its thread is
  unsigned clients = 0;
  unsigned ownClients = 0;  // those among them on its own thread
  unsigned releases = 0;    // that were sent and haven't come yet
  unsigned number = 0;      // in the order in which threads started

  // While the process ends.
  bool isAsked = false;   // whether it has finished, and hasn't answered yet
  bool isQuiet = false;   // it has, and nothing else had come since it was asked before
  bool mustEnd = false;   // whoever holds it
  bool isTimed = false;   // its patience runs
  uint64_t messages = 0;  // that had come when it answered last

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
  explicit Workers(Process& process) : process_(process) {
    process.whenEnding([this] {
      std::scoped_lock lock(mutex_);
      isEnding_ = true;
      goOnEnding();
    });
  }

  std::shared_ptr<Worker> join(const std::string& id) {
    std::scoped_lock lock(mutex_);
    std::shared_ptr<Worker> worker = workerFor(id);
    ++worker->clients;
    if (isOn(*worker)) ++worker->ownClients;
    return worker;
  }

  void leave(Worker& worker) {
    {
      std::scoped_lock lock(mutex_);
      if (isOn(worker)) --worker.ownClients;
      if (--worker.clients > 0) return;
      ++worker.releases;
    }
    worker.send(Message(Message::Kind::release));
  }

  void retire(Worker& worker) {
    std::scoped_lock lock(mutex_);
    worker.isRetired = true;
  }
  bool isRetired(const Worker& worker) {
    std::scoped_lock lock(mutex_);
    return worker.isRetired;
  }

  void whenAllHaveEnded(std::function<void()> action) {
    std::scoped_lock lock(mutex_);
    whenAllHaveEnded_.push_back(std::move(action));
    goOnEnding();
  }

 private:
  /// The lives of an id: the first has the thread, the others wait for it to end.
  using Lives = std::deque<std::shared_ptr<Worker>>;

  /// Whether the calling thread is the worker's own.
  static bool isOn(const Worker& worker) { return Universe::current().name() == worker.id; }

  // Under the lock.

  std::shared_ptr<Worker> workerFor(const std::string& id) {
    auto found = workers_.find(id);
    if (found != workers_.end() && !found->second.back()->isRetired) return found->second.back();
    auto worker = std::make_shared<Worker>(id);
    if (startsNoMore_) {
      worker->giveUp();
    } else if (found == workers_.end()) {
      start(worker);
      workers_[id] = {worker};
      goOnEnding();
    } else {
      found->second.push_back(worker);
    }
    return worker;
  }

  void start(const std::shared_ptr<Worker>& worker) {
    process_.use<Threads>().start(
        worker->id, [this, worker] { begin(worker); }, [this, id = worker->id] { ended(id); });
    worker->number = ++started_;
  }

  /// Ends the calling thread, which is the worker's.
  static void end(Worker& worker) {
    worker.isRetired = worker.isEnding = true;
    Universe::current().requestEnd();
  }

  /// While the process ends: asks all workers whether they are done, until nothing comes between
  /// two questions; then those that are left hold one another, and one of them has to end first.
  void goOnEnding() {
    if (!isEnding_) return;
    if (workers_.empty()) {
      for (auto& action : std::exchange(whenAllHaveEnded_, {})) action();
      return;
    }
    bool isQuiet = true;
    for (auto& [id, lives] : workers_) {
      const Worker& worker = *lives.front();
      if (worker.isEnding || worker.isAsked) return;  // this is called again
      isQuiet = isQuiet && worker.isQuiet;
    }
    if (!isQuiet && questionsLeft_ > 0) {
      --questionsLeft_;
      for (auto& [id, lives] : workers_) ask(*lives.front());
      return;
    }
    startsNoMore_ = true;
    questionsLeft_ = kQuestions;
    auto first = std::ranges::min_element(workers_, {}, [](const auto& entry) {
      const Worker& worker = *entry.second.front();
      // One without clients owes an answer to another, with which it goes.
      return std::tuple(worker.clients == 0, worker.clients - worker.ownClients, worker.number);
    });
    first->second.front()->mustEnd = true;
    ask(*first->second.front());
  }

  static void ask(Worker& worker) {
    worker.isAsked = true;
    ++worker.releases;
    worker.send(Message(Message::Kind::release));
  }

  // On the worker's thread.

  void begin(const std::shared_ptr<Worker>& worker) {
    HxRequestDispatcher::serveThisThread();
    ModuleRegistry::beginThread();
    Universe& universe = Universe::current();
    universe.addMessageHandler(Message::Kind::release, [this, worker](Message&) {
      noteRelease(worker);
      endWhenDone(worker);
    });
    worker->open(universe.mailbox());
    try {
      loadInitModule(worker->id);
    } catch (...) {
      process_.print("Worker " + worker->id + " failed to start: " + currentErrorMessage());
      std::scoped_lock lock(mutex_);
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

  /// Only the last release counts: what lies before it was asked by somebody who came and left.
  void endWhenDone(const std::shared_ptr<Worker>& worker) {
    using enum HxRequestDispatcher::Cancelable;
    HxRequestDispatcher::whenAllAreAnswered(yes, [this, worker] {
      std::scoped_lock lock(mutex_);
      if (worker->clients == 0 && worker->releases == 0) end(*worker);
    });
    // What can be canceled goes with whoever asked for it.
    HxRequestDispatcher::whenAllAreAnswered(no, [this, worker] {
      std::scoped_lock lock(mutex_);
      if (worker->releases > 0) return;
      uint64_t messages = Universe::current().messagesDelivered();
      worker->isQuiet = messages == std::exchange(worker->messages, messages) + 1;
      worker->isAsked = false;
      if (worker->mustEnd) end(*worker);
      goOnEnding();
    });
  }

  void noteRelease(const std::shared_ptr<Worker>& worker) {
    {
      std::scoped_lock lock(mutex_);
      --worker->releases;
      if (!isEnding_ || std::exchange(worker->isTimed, true)) return;
    }
    HxTimer::afterDelayDo(kPatience, [this, worker] {
      std::scoped_lock lock(mutex_);
      if (process_.debug())
        process_.print("Worker " + worker->id + " ends with the process, before it is done");
      else if (!std::exchange(hasToldOfRest_, true))
        process_.print("The program ends, though not all of its work is done");
      end(*worker);
    });
  }

  /// On any thread: nothing of the worker's is left.
  void ended(const std::string& id) {
    std::scoped_lock lock(mutex_);
    Lives& lives = workers_.at(id);
    do lives.pop_front();
    while (!lives.empty() && !startNext(lives.front()));
    if (lives.empty()) workers_.erase(id);
    for (auto& [_, others] : workers_) others.front()->isQuiet = false;  // by its last words
    goOnEnding();
  }

  bool startNext(const std::shared_ptr<Worker>& worker) {
    try {
      if (worker->clients > 0 || worker->hasWork()) return start(worker), true;
    } catch (...) {
      process_.print("Worker " + worker->id + " can't start again: " + currentErrorMessage());
    }
    worker->giveUp();
    return false;
  }

  Process& process_;
  std::mutex mutex_;
  std::map<std::string, Lives> workers_;
  unsigned started_ = 0;
  unsigned questionsLeft_ = kQuestions;
  std::vector<std::function<void()>> whenAllHaveEnded_;
  bool isEnding_ = false;
  bool startsNoMore_ = false;
  bool hasToldOfRest_ = false;
};

Workers& workers() { return Universe::current().process().shared<Workers>(); }

}  // namespace

Ref<HxMessagingProcessor> HxMessagingProcessor::createForId(std::string_view id) {
  return make<HxMessagingProcessor>(id == ":self:" ? nullptr : workers().join(std::string(id)));
}

HxMessagingProcessor::~HxMessagingProcessor() {
  if (worker_) workers().leave(*worker_);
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
