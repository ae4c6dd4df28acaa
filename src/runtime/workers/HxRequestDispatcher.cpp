#include "runtime/workers/HxRequestDispatcher.h"

#include <algorithm>
#include <deque>

#include "core/Format.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "core/Universe.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

namespace {

/// A request that is being answered.
struct Task {
  explicit Task(Message&& message) : message(std::move(message)) {}
  /// Keeps a request that is answered later, without its values.
  static std::shared_ptr<const Task> keep(Task&& task) {
    task.message.values = PlainValues::named(task.name());
    return std::make_shared<const Task>(std::move(task));
  }

  std::string_view name() const noexcept { return message.name(); }
  bool isCanceled() const noexcept { return message.request->isCanceled; }

  /// Sends an answer. Returns false if the client doesn't want it any more.
  bool send(Message::Status status, std::string_view selector, Args values) const {
    if (isCanceled()) return false;
    Message answer(Message::Kind::response);
    answer.secret = message.secret;
    answer.status = status;
    answer.request = message.request;
    try {
      answer.values = PlainValues::named(selector, values);
    } catch (const Error& error) {
      // The handler has returned a value that can't be sent to another thread. The client gets an
      // error.
      answer.values = PlainValues::named("error", Value(error.message()));
    }
    return message.request->client->post(std::move(answer));
  }

  Message message;
  bool isCancelable = true;
};

class Dispatcher final : public ModuleState {
 public:
  explicit Dispatcher(Universe& universe)
      : universe_(universe), log_(LkLogging::log("HxRequestDispatcher")) {
    universe.addMessageHandler(Message::Kind::request, [this](Message& m) {
      if (isHolding_) {
        held_.push_back(std::move(m));
      } else {
        dispatch(std::move(m));
      }
    });
    universe.addMessageHandler(Message::Kind::cancel,
                               [this](Message& m) { cancel(m.request.get()); });
    // What a request has opened may need other modules when it closes.
    universe.addTerminateHandler([this] {
      unfinished_ = std::exchange(pending_, {});
      for (auto& [key, pending] : unfinished_) pending.close();
    });
  }
  static Dispatcher& current() { return Universe::current().state<Dispatcher>(); }

  void releaseObjects() override {
    // The clients may repeat their requests, so they hear of this when no more can arrive here.
    for (auto& [key, pending] : std::exchange(unfinished_, {}))
      pending.task->send(Message::Status::orphaned, "", {});
    for (Message& request : std::exchange(held_, {}))
      Task(std::move(request)).send(Message::Status::orphaned, "", {});
    handlers_.clear();
    deferredCloses_.clear();
  }

  struct Registration {
    HxRequestDispatcher::Handler handler;
    HxRequestDispatcher::Cancelable cancelable;
  };
  // Shared pointers, because a handler may replace itself while it runs.
  std::map<std::string, std::shared_ptr<const Registration>, std::less<>> handlers_;
  std::map<std::string, HxRequestDispatcher::RequestStats, std::less<>> stats_;
  std::vector<Ref<Closeable>> deferredCloses_;
  bool countsStats_ = false;

  LogSection describeStats() const {
    std::vector<std::pair<std::string, HxRequestDispatcher::RequestStats>> rows(stats_.begin(),
                                                                                stats_.end());
    std::ranges::stable_sort(rows, std::ranges::greater(),
                             [](auto& row) { return row.second.total; });
    Table body;
    for (auto& [message, row] : rows)
      body.append(Table{{"messageId", message},
                        {"count", row.count},
                        {"errorCount", row.errorCount},
                        {"cancelCount", row.cancelCount},
                        {"min", formatText("%.3f", row.min)},
                        {"max", formatText("%.3f", row.max)},
                        {"total", formatText("%.3f", row.total)},
                        {"avg", formatText("%.3f", row.count ? row.total / row.count : 0)}});
    body.set("gcSize", universe_.bytesInUse() / 1024);
    return {"Messaging Stats :: " + universe_.name(),
            "HxRequestDispatcher-" + HxDiagnosticLog::threadInId(), 500, body};
  }

  void holdUntil(const AnyPromise& ready) {
    isHolding_ = true;
    ready
        ->whenResolvedDo([this](const Outcome& outcome) {
          if (outcome.isCanceled()) return;  // the thread ends, and answers nothing any more
          isHolding_ = false;
          while (!held_.empty() && !isHolding_) {
            Message request = std::move(held_.front());
            held_.pop_front();
            dispatch(std::move(request));
          }
          callIfAllAreAnswered();
        })
        ->runUntilDone();
  }

  void whenAllAreAnswered(HxRequestDispatcher::Cancelable which, std::function<void()> action) {
    allAnswered_[which] = std::move(action);
    callIfAllAreAnswered();
  }

 private:
  struct Pending {
    std::shared_ptr<const Task> task;
    Ref<LkPromiseAction> action;  // of a promise
    Event node;                   // or a node, with what listens to it
    std::vector<Event> sinks;

    void close() {
      for (Event& sink : sinks) sink->close();
      if (node) node->close();
      if (action) action->close();
    }
  };

  void dispatch(Message&& message) {
    Task task(std::move(message));
    const Values values = task.message.values.values();
    logEvent("receiving request", task, values);
    auto found = handlers_.find(task.name());
    if (found == handlers_.end()) {
      answerUnknown(task, values);
      return;
    }
    std::shared_ptr<const Registration> registration = found->second;
    task.isCancelable = registration->cancelable == HxRequestDispatcher::Cancelable::yes;
    if (task.isCancelable && task.isCanceled()) {
      countCancel(task);
      return;
    }
    answer(std::move(task), callHandler(task.name(), registration->handler, values));
    closeDeferred();
  }

  /// Writes an event to the log, with the first values unless they are secret.
  void logEvent(std::string_view event, const Task& task, Args values = {},
                Log::Level level = Log::Level::DEBUG) {
    if (level < log_.level()) return;
    const std::string line = std::string(event) + "\n  messageId = %s";
    if (values.empty() || task.message.secret) return log_.log(level, line, task.name());
    log_.log(level, line + "\n  values = %s, %s, %s", task.name(), values[0], values[1], values[2]);
  }

  void answerUnknown(const Task& task, Args values) {
    if (task.name() == "_notifyWhenReady") {
      task.send(Message::Status::done, "", Value(true));
      return;
    }
    logEvent("No message handler defined for request", task, values, Log::Level::ERROR);
    task.send(Message::Status::done, "error",
              Value("No message handler defined for message: " + std::string(task.name())));
  }

  Answer callHandler(std::string_view message, const HxRequestDispatcher::Handler& handler,
                     Args values) {
    double start = countsStats_ ? HxTimer::now() : 0;
    Answer answer;
    bool hasFailed = false;
    try {
      answer = handler(values);
    } catch (...) {
      hasFailed = true;
      answer = Outcome::error(currentErrorMessage());
    }
    if (countsStats_) {
      double time = HxTimer::now() - start;
      HxRequestDispatcher::RequestStats& row = statsOf(message);
      row.min = row.count == 0 ? time : std::min(row.min, time);
      row.max = std::max(row.max, time);
      row.total += time;
      row.count++;
      row.errorCount += hasFailed;
    }
    log_.debug("finish_sendResponse\n  messageId = %s\n  success = %s", message, !hasFailed);
    return answer;
  }

  void answer(Task&& task, const Answer& answer) {
    if (answer.node) {
      answerWithNode(Task::keep(std::move(task)), answer.node);
    } else if (answer.promise) {
      answerWithPromise(Task::keep(std::move(task)), answer.promise);
    } else {
      logEvent(answer.outcome.isData() ? "sending completed request results"
                                       : "sending completed request results WITH ERROR",
               task, answer.outcome.values());
      finish(task, answer.outcome);
    }
  }

  static void finish(const Task& task, const Outcome& outcome) {
    task.send(Message::Status::done, outcome.isData() ? "data" : "error", outcome.values());
  }

  void answerWithPromise(const std::shared_ptr<const Task>& task, const AnyPromise& promise) {
    auto action = promise->whenResolvedDo([this, task](const Outcome& outcome) {
      logEvent("sending promise result", *task, outcome.statusAndValues());
      finish(*task, outcome);
      pending_.erase(task->message.request.get());
      closeDeferred();
      callIfAllAreAnswered();
    });
    action->runUntilDone();
    if (!promise->isResolved()) pending_[task->message.request.get()] = {task, action, {}, {}};
  }

  void answerWithNode(const std::shared_ptr<const Task>& task, const Event& node) {
    const Request* key = task->message.request.get();
    // Added before listening: if the node ends meanwhile, the listener below removes this again.
    pending_[key] = {task, {}, node, {}};
    auto update = [this, task](std::string_view selector, Args values) {
      logEvent(selector == "data" ? "sending event node update" : "sending event node ERROR", *task,
               values);
      if (!task->send(Message::Status::update, selector, values))
        cancel(task->message.request.get());
      closeDeferred();
    };
    if (auto* behavior = dynamic_cast<BehaviorNode*>(node.get())) {
      if (behavior->isErrorNow()) {
        update("error", Value(behavior->errorNow()));
      } else {
        update("data", behavior->valuesNow());
      }
    }
    std::vector<Event> sinks;
    sinks.push_back(node->onDataE([update](Args values) { update("data", values); }));
    sinks.push_back(node->onErrorE([update](Value message) { update("error", message); }));
    sinks.push_back(node->onDoneE([this, task] {
      logEvent("sending event node CLOSED", *task);
      task->send(Message::Status::done, "", {});
      pending_.erase(task->message.request.get());
      closeDeferred();
    }));
    if (auto found = pending_.find(key); found != pending_.end())
      found->second.sinks = std::move(sinks);
  }

  void cancel(const Request* request) {
    auto found = pending_.find(request);
    if (found == pending_.end()) return;
    if (found->second.action && !found->second.task->isCancelable) return;  // it is carried out
    Pending pending = std::move(found->second);
    pending_.erase(found);
    countCancel(*pending.task);
    pending.close();
    callIfAllAreAnswered();
  }

  HxRequestDispatcher::RequestStats& statsOf(std::string_view message) {
    return stats_[std::string(message)];
  }

  void countCancel(const Task& task) {
    log_.debug("Canceling request for message %s", task.name());
    if (countsStats_) statsOf(task.name()).cancelCount++;
  }

  void closeDeferred() {
    while (!deferredCloses_.empty())
      for (auto& object : std::exchange(deferredCloses_, {})) object->close();
  }

  void callIfAllAreAnswered() {
    while (!allAnswered_.empty() && held_.empty()) {
      auto done = std::ranges::find_if(allAnswered_, [this](auto& waiting) {
        return std::ranges::none_of(pending_, [&](auto& entry) {
          const Pending& pending = entry.second;
          return pending.action && (waiting.first == HxRequestDispatcher::Cancelable::yes ||
                                    !pending.task->isCancelable);
        });
      });
      if (done == allAnswered_.end()) return;
      allAnswered_.extract(done).mapped()();
    }
  }

  Universe& universe_;
  Log& log_;
  std::map<const Request*, Pending> pending_;
  /// Those that were still pending when the thread ended.
  std::map<const Request*, Pending> unfinished_;
  std::deque<Message> held_;  // the oldest first
  bool isHolding_ = false;
  std::map<HxRequestDispatcher::Cancelable, std::function<void()>> allAnswered_;
};

}  // namespace

namespace HxRequestDispatcher {

void onMessageDo(Registration registration) {
  auto& [message, handler, cancelable] = registration;
  if (message.empty())
    throw Error(
        "HxRequestDispatcher.onMessageDo: missing required argument 'message' (must be non-empty "
        "string)");
  if (!handler)
    throw Error("HxRequestDispatcher:onMessageDo: must specify either handler or target");
  Dispatcher::current().handlers_.insert_or_assign(
      std::string(message), std::make_shared<const Dispatcher::Registration>(
                                Dispatcher::Registration{std::move(handler), cancelable}));
}

void deferredClose(Ref<Closeable> object) {
  if (object) Dispatcher::current().deferredCloses_.push_back(std::move(object));
}

std::vector<std::string> getInstalledMessages() {
  std::vector<std::string> names;
  for (auto& [name, registration] : Dispatcher::current().handlers_) names.push_back(name);
  return names;
}

void enableDiagnosticLogForRequestStats() {
  if (std::exchange(Dispatcher::current().countsStats_, true)) return;
  HxDiagnosticLog::addLogSectionFunc([] { return Dispatcher::current().describeStats(); });
}

const std::map<std::string, RequestStats, std::less<>>& requestStats() {
  return Dispatcher::current().stats_;
}

void serveThisThread() { Dispatcher::current(); }

void holdUntil(const AnyPromise& ready) { Dispatcher::current().holdUntil(ready); }

void whenAllAreAnswered(Cancelable which, std::function<void()> action) {
  Dispatcher::current().whenAllAreAnswered(which, std::move(action));
}

}  // namespace HxRequestDispatcher

}  // namespace talvo
