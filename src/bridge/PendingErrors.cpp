/*
 * Keeps each queue of errors as a behavior on a worker, and lets other threads reach it by
 * messages only. A thread gets its handle to a worker on first use and keeps it in Clients; post,
 * removeAll, printAfter and the model's event then send requests through it. On the worker, the
 * handlers change the Queue of that worker's own Universe, and models follow its list through
 * kQueue. The handlers have to be installed by the worker's init module.
 */
#include "bridge/PendingErrors.h"

#include <atomic>

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "runtime/HxCapabilities.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace {

constexpr const char* kTalErrors = "TalErrorsImp";
constexpr const char* kTalvoErrors = "TalvoApp";

constexpr Ask<Behavior<Table>()> kQueue{"getAccumulatedErrorsB"};
constexpr Ask<void(Table error)> kPost{"postError"};
constexpr Ask<void(int64_t id)> kRemove{"removeError"};
constexpr Ask<void()> kRemoveAll{"removeAllErrors"};
constexpr Ask<void(int64_t id)> kPrintAfter{"printErrorsAfter"};

/// The handles to both queues, on a thread that uses them.
struct Clients final : ModuleState {
  static Clients& current() { return Universe::current().state<Clients>(); }
  void releaseObjects() override { talErrors = talvoErrors = nullptr; }
  Ref<HxWorkerThread> talErrors;
  Ref<HxWorkerThread> talvoErrors;
};

/// Whether the program is ending. Then a queue can end with its last user, and a new one begin.
struct IsEnding {
  // Atomic because the worker of one queue can set it while another worker reads it to create its
  // own queue.
  std::atomic<bool> value = false;
};

/// The queue itself, on its worker.
struct Queue final : ModuleState {
  static Queue& current() { return Universe::current().state<Queue>(); }
  void releaseObjects() override { errors = nullptr; }
  VariableBehavior errors = LkReactive::variableB(Table());
  int64_t lastId = 0;
  // A queue that begins after printAfter was called on any queue of the process prints from its
  // first error. One that exists already keeps its own setting until it gets kPrintAfter itself.
  bool isPrinted = Universe::current().process().shared<IsEnding>().value;
};

void print(const Table& error) {
  Universe::current().process().print(PendingErrors::textOf(error));
}

}  // namespace

HxWorkerThread& detail::talErrorsQueue() {
  auto& handle = Clients::current().talErrors;
  if (!handle) handle = make<HxWorkerThread>(kTalErrors);
  return *handle;
}

HxWorkerThread& detail::talvoErrorsQueue() {
  auto& handle = Clients::current().talvoErrors;
  if (!handle) {
    // The filters are asked only while this thread has no handle, so a filter that is added after
    // the first use doesn't move the queue for this thread.
    Values module = HxCapabilities::callFilters("TalvoErrors.messageProcessor", {kTalvoErrors});
    handle = make<HxWorkerThread>(module[0].toText());
  }
  return *handle;
}

void PendingErrors::post(HxWorkerThread& queue, const PendingError& error) {
  Table record;
  auto add = [&](const char* field, const std::string& text) {
    // An empty text leaves its field out of the record, so a reader finds an absent value there.
    // That is why textOf checks the title: without one, the message "a" prints as "a", not ": a".
    if (!text.empty()) record.set(field, text);
  };
  add("title", error.title);
  add("message", error.message);
  add("type", error.type);
  add("errorCode", error.errorCode);
  add("albumTitle", error.albumTitle);
  queue.requestP(kPost(record))->runUntilDone();
}

void PendingErrors::removeAll(HxWorkerThread& queue) {
  queue.requestP(kRemoveAll())->runUntilDone();
}

void PendingErrors::printAfter(HxWorkerThread& queue, int64_t id) {
  queue.requestP(kPrintAfter(id))->runUntilDone();
}

std::string PendingErrors::textOf(const Table& error) {
  const std::string title = error["title"].isText() ? error["title"].toText() + ": " : "";
  return title + error["message"].toText();
}

Ref<HxModel> PendingErrors::model(HxWorkerThread& queue) {
  auto model =
      make<HxModel>(LkReactive::tableB(Table{{"errorQueue", queue.requestB(kQueue(), {Table()})}}));
  // The handler holds a Ref of its own to the worker, so it doesn't depend on the handle in
  // Clients. It returns the promise, so that whoever sends the event can wait for the removal.
  model->onEvent("removeError(id)", "dismisses the error with this id",
                 [queue = Ref(&queue)](int64_t id) { return queue->requestP(kRemove(id)); });
  return model;
}

void PendingErrors::installErrorsMessageHandlers() {
  using HxRequestDispatcher::onMessageNoCancel;
  HxRequestDispatcher::onMessage(kQueue,
                                 [] { return Behavior<Table>(Queue::current().errors->relayB()); });
  onMessageNoCancel(kPost, [](Table error) {
    Queue& queue = Queue::current();
    // Ids begin at 1 and are never used twice within a queue, as removing errors leaves lastId
    // alone. After 1, 2 and 3, with 2 removed, the next error is 4.
    error.set("id", ++queue.lastId);
    // The list is copied and set anew, so that the one already given to observers stays as it was.
    Table longer = queue.errors->valueNow().table().copy();
    longer.append(error);
    queue.errors->set(longer);
    if (queue.isPrinted) print(error);
  });
  onMessageNoCancel(kPrintAfter, [](int64_t id) {
    Queue& queue = Queue::current();
    // From here on kPost prints what arrives, while the loop below catches up with what is
    // waiting: with errors 1 and 2 in the queue and id 1, it prints 2.
    queue.isPrinted = Universe::current().process().shared<IsEnding>().value = true;
    for (const Value& error : queue.errors->valueNow().table().items())
      if (error.table()["id"].number() > static_cast<double>(id)) print(error.table());
  });
  onMessageNoCancel(kRemove, [](int64_t id) {
    Queue& queue = Queue::current();
    // An id that is no longer in the queue leaves an equal list, so dismissing an error twice does
    // no harm.
    Table others;
    for (const Value& error : queue.errors->valueNow().table().items())
      if (error.table()["id"] != id) others.append(error);
    queue.errors->set(others);
  });
  onMessageNoCancel(kRemoveAll, [] { Queue::current().errors->set(Table()); });
}

void PendingErrors::addWorkersTo(ModuleRegistry& registry) {
  // Both workers install the same handlers, yet their lists and ids stay apart, since each one has
  // its own Queue.
  for (const char* worker : {kTalErrors, kTalvoErrors})
    registry.add(worker, [](Module&) { installErrorsMessageHandlers(); });
  // Lets a host call this in the init script of its own worker.
  registry.add("TalvoErrorsImp", [](Module& module) {
    module.functions.emplace("installErrorsMessageHandlers",
                             Function(installErrorsMessageHandlers));
  });
}

}  // namespace talvo
