// Promises made of many others.

#include <algorithm>
#include <unordered_map>

#include "core/Table.h"
#include "reactive/PromiseEngine.h"

namespace talvo {

namespace {

constexpr double kAwaitedAtATime = 100;

/// Runs a function over a list, with a limit on how many of its promises are pending at a time.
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
    for (auto& action : running) action->setPriority(priority);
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

  /// Also when nobody wants the result any more.
  bool isOver() const noexcept { return isDone_ || hasBeenOrWillBeClosed(); }

  void startElement(size_t position) {
    AnyPromise promise;
    try {
      promise = PromiseEngine::promiseOf(fn_(list_[position]));
    } catch (...) {
      return finish(Outcome::error(currentErrorMessage()));
    }
    PromiseEngine::markUsed(*promise);
    if (isOver()) return;
    if (promise->isResolved()) return take(position, promise->outcome());
    auto action = promise->whenResolvedDo([this, position](const Outcome& outcome) {
      Ref<LkParallelResolver> alive(this);  // its promise lets go of it with the last outcome
      running_.erase(position);
      take(position, outcome);
      startPromises();
    });
    running_.emplace(position, action);  // first, since it may resolve as soon as it is wanted
    action->setPriority(priority_)->attachTo(this);
  }

  void take(size_t position, const Outcome& outcome) {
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

bool holdsPromise(const Value& value) {
  if (LkPromises::isPromise(value)) return true;
  if (!value.isTable()) return false;
  for (auto [key, element] : value.table())
    if (holdsPromise(element)) return true;
  return false;
}

/// One value of each outcome but the last, all of the last.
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

/// Puts the promises of a template into a list, each once.
void collectPromises(const Value& value, std::vector<AnyPromise>& promises) {
  if (auto* promise = value.as<LkPromise>()) {
    AnyPromise found(promise);
    if (std::ranges::find(promises, found) == promises.end()) promises.push_back(found);
  } else if (value.isTable()) {
    for (auto [key, element] : value.table()) collectPromises(element, promises);
  }
}

Value filled(const Value& value, const std::vector<AnyPromise>& promises) {
  if (auto* promise = value.as<LkPromise>()) return promise->outcome()[0];
  if (!value.isTable()) return value;
  Table copy;
  for (auto [key, element] : value.table()) copy.set(key, filled(element, promises));
  return copy;
}

}  // namespace

AnyPromise detail::runInParallel(ElementFunction fn, Value list, double limit, bool collects) {
  if (auto* promise = list.as<LkPromise>())
    return promise->mapDataP([fn = std::move(fn), limit, collects](Value elements) {
      return runInParallel(fn, elements, limit, collects);
    });
  return LkPromises::promiseForResolverP(
      make<LkParallelResolver>(std::move(fn), list.table(), limit, collects),
      {.retained = true, .closeTarget = true});
}

Resolution detail::resolveTuple(Values values) {
  if (values.empty()) return {};
  Values flat;  // with a promise for each table that holds promises
  for (const Value& value : values)
    flat.push(value.isTable() && holdsPromise(value) ? Value(LkPromises::tableP(value)) : value);
  if (auto* only = flat.size() == 1 ? flat[0].as<LkPromise>() : nullptr)
    return Resolution(AnyPromise(only));

  Table pending;
  AnyPromise failed;
  AnyPromise canceled;
  for (const Value& value : flat) {
    auto* promise = value.as<LkPromise>();
    if (!promise) continue;
    PromiseEngine::markUsed(*promise);
    if (!promise->isResolved()) {
      pending.append(value);
    } else if (promise->isCanceled()) {
      if (!canceled) canceled = AnyPromise(promise);
    } else if (promise->outcome().isError() && !failed) {
      failed = AnyPromise(promise);
    }
  }
  if (failed) return failed;
  if (canceled) return canceled;
  if (pending.empty()) return joined(flat);
  return LkPromises::allP([](AnyPromise promise) { return promise; }, pending, kAwaitedAtATime)
      ->mapDataP([flat = std::move(flat)] { return joined(flat); });
}

AnyPromise detail::repeat(std::function<Resolution()> step) {
  // Passes that resolve at once are taken in a loop, so that their number doesn't matter.
  for (;;) {
    Promise pass = PromiseEngine::promiseOf(step());
    if (pass->isResolved() && !pass->outcome().isData()) return pass;
    if (pass->isResolved() && pass->outcome()[0].isTrue()) return pass;
    if (pass->isResolved()) continue;
    return pass->mapDataP([step = std::move(step)](Value first) {
      return first.isTrue() ? Resolution() : Resolution(repeat(step));
    });
  }
}

namespace LkPromises {

AnyPromise argTupleP(Values values) {
  if (values.empty()) return resolvedPromiseP(Outcome::data());
  return PromiseEngine::promiseOf(detail::resolveTuple(std::move(values)));
}

AnyPromise tableP(const Value& table) {
  std::vector<AnyPromise> promises;
  collectPromises(table, promises);
  Values awaited;
  for (AnyPromise& promise : promises) awaited.push(promise);
  return argTupleP(std::move(awaited))->mapDataP([table, promises = std::move(promises)] {
    return filled(table, promises);
  });
}

}  // namespace LkPromises

}  // namespace talvo
