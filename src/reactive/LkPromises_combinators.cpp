// Promises made of many others.

#include <algorithm>
#include <unordered_map>

#include "core/Table.h"
#include "reactive/LkReactive.h"
#include "reactive/PromiseEngine.h"

namespace talvo {

namespace {

constexpr double kAwaitedAtATime = 100;

/// Calls a function for each element of a list. Limits how many of the returned promises are
/// pending.
class LkParallelResolver final : public PromiseResolver {
 public:
  LkParallelResolver(detail::ElementFunction fn, Table list, double limit, bool collects)
      : fn_(std::move(fn)), list_(std::move(list)), limit_(limit), collects_(collects) {
    if (!(limit > 0)) throw Error("Limit must be positive");
    const Value& length = list_["n"];
    count_ =
        length.isNumber() ? static_cast<size_t>(std::max(0.0, length.number())) : list_.length();
  }
  std::string_view className() const noexcept override { return "LkParallelResolver"; }

  void startResolution(double priority) override {
    priority_ = priority;
    std::vector<Ref<LkPromiseAction>> running;
    for (auto& [position, action] : running_) running.push_back(action);
    // The first action may resolve immediately, and its callbacks may change the priority again.
    for (auto& action : running) action->setPriority(priority_);
    startPromises();
  }

 private:
  void startPromises() {
    if (isDone_ || std::exchange(isStarting_, true)) return;
    while (!isOver() && static_cast<double>(running_.size()) < limit_ && started_ < count_)
      startElement(++started_);
    isStarting_ = false;
    if (running_.empty() && started_ == count_)
      finish(collects_ ? Outcome::data(results_) : Outcome::data(true));
  }

  /// Also true if nobody can get the result any more, since objects that the function uses may be
  /// gone.
  bool isOver() const noexcept { return isDone_ || !canResolvePromise(); }

  void startElement(size_t position) {
    AnyPromise promise;
    try {
      promise = PromiseEngine::promiseOf(fn_(list_[position]));
    } catch (...) {
      return finish(Outcome::error(currentErrorMessage()));
    }
    promise.get()->markUsed();
    if (isOver()) return;
    if (promise->isResolved()) return storeResult(position, promise->outcome());
    auto action = promise->whenResolvedDo([this, position](const Outcome& outcome) {
      Ref<LkParallelResolver> alive(this);  // its promise releases it with the last outcome
      running_.erase(position);
      storeResult(position, outcome);
      startPromises();
    });
    running_.emplace(position, action);  // before the next line, which may already run the callback
    action->setPriority(priority_)->attachTo(this);
  }

  void storeResult(size_t position, const Outcome& outcome) {
    if (!outcome.isData()) return finish(outcome);
    if (collects_) results_.set(position, outcome[0]);
  }

  void finish(const Outcome& outcome) {
    if (std::exchange(isDone_, true)) return;
    if (canResolvePromise()) resolvePromise(outcome);
  }

  detail::ElementFunction fn_;
  Table list_;
  Table results_;
  double limit_;
  double priority_ = 0;
  size_t count_;
  size_t started_ = 0;
  std::unordered_map<size_t, Ref<LkPromiseAction>> running_;  // by position
  bool collects_;
  bool isStarting_ = false;
  bool isDone_ = false;
};

/// Returns whether a table contains promises, at any depth. Raises an Error if it contains nodes,
/// since a promise has only one value, while a behaviour's value may change.
bool holdsPromise(const Table& table) {
  bool found = false;
  for (auto [key, value] : table) {
    if (LkReactive::isEventNode(value))
      throw Error("We do not support event nodes in templates for tableP.");
    if (LkPromises::isPromise(value) || (value.isTable() && holdsPromise(value.table())))
      found = true;
  }
  return found;
}

/// Joins the outcomes: the first value of each, but all values of the last one.
Outcome joined(const Values& values) {
  Values tuple;
  for (size_t i = 0; i < values.size(); i++) {
    auto* promise = values[i].as<LkPromise>();
    if (!promise) {
      tuple.push(values[i]);
    } else if (!promise->outcome().isData()) {
      return promise->outcome();
    } else if (i + 1 < values.size()) {
      tuple.push(promise->outcome()[0]);
    } else {
      tuple.append(promise->outcome().values());
    }
  }
  return Outcome("data", tuple);
}

void collectPromises(const Table& pattern, Values& promises) {
  for (auto [key, value] : pattern) {
    if (LkPromises::isPromise(value)) promises.push(value);
    if (value.isTable()) collectPromises(value.table(), promises);
  }
}

/// Returns a copy of the table with the promises replaced by their data. All of them must have
/// resolved.
Table filled(const Table& pattern) {
  Table copy;
  for (auto [key, value] : pattern) {
    auto* promise = value.as<LkPromise>();
    copy.set(key, promise           ? promise->outcome()[0]
                  : value.isTable() ? Value(filled(value.table()))
                                    : value);
  }
  return copy;
}

}  // namespace

AnyPromise detail::runInParallel(ElementFunction fn, Value list, double limit, bool collects) {
  if (auto* promise = list.as<LkPromise>())
    return AnyPromise(promise)->mapDataP([fn = std::move(fn), limit, collects](Value elements) {
      return runInParallel(fn, elements, limit, collects);
    });
  return LkPromises::promiseForResolverP(
      make<LkParallelResolver>(std::move(fn), list.table(), limit, collects),
      {.retained = true, .closeTarget = true});
}

Resolution detail::resolveTuple(Values values) {
  if (values.empty()) return {};
  Values flat;  // a table that contains promises is replaced by one promise
  for (const Value& value : values)
    flat.push(value.isTable() && holdsPromise(value.table())
                  ? Value(LkPromises::tableP(value.table()))
                  : value);
  if (auto* only = flat.size() == 1 ? flat[0].as<LkPromise>() : nullptr)
    return Ref<LkPromise>(only);

  Table pending;
  Ref<LkPromise> failed;
  Ref<LkPromise> canceled;
  for (const Value& value : flat) {
    auto* promise = value.as<LkPromise>();
    if (!promise) continue;
    promise->markUsed();
    if (!promise->isResolved()) {
      pending.append(value);
    } else if (promise->outcome().isError()) {
      if (!failed) failed = Ref<LkPromise>(promise);
    } else if (promise->outcome().isCanceled()) {
      if (!canceled) canceled = Ref<LkPromise>(promise);
    }
  }
  if (failed) return failed;
  if (canceled) return canceled;
  if (pending.empty()) return joined(flat);
  return LkPromises::allP([](AnyPromise promise) { return promise; }, pending, kAwaitedAtATime)
      ->mapDataP([flat = std::move(flat)] { return joined(flat); });
}

AnyPromise detail::repeat(std::function<Resolution()> step) {
  // Results that are available immediately are handled in a loop, so that many of them can't
  // overflow the stack.
  for (;;) {
    AnyPromise pass = PromiseEngine::promiseOf(step());
    if (!pass->isResolved())
      return pass->mapDataP([step = std::move(step)](Value first) {
        return first.isTrue() ? Resolution() : Resolution(repeat(step));
      });
    if (!pass->outcome().isData() || pass->outcome()[0].isTrue()) return pass;
  }
}

namespace LkPromises {

AnyPromise argTupleP(Values values) {
  return PromiseEngine::promiseOf(detail::resolveTuple(std::move(values)));
}

AnyPromise callP(const AnyPromise& fn, const Values& arguments) {
  Values all{fn};
  all.append(arguments);
  return callP([](const Function& call, Args values) { return call(values); }, std::move(all));
}

Promise<Table> tableP(const Table& pattern) {
  holdsPromise(pattern);  // raises an Error for nodes
  Values promises;
  collectPromises(pattern, promises);
  return argTupleP(std::move(promises))->mapDataP([pattern] { return filled(pattern); });
}

}  // namespace LkPromises

}  // namespace talvo
