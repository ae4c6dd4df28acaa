#pragma once

// Promises: results that arrive later.
//
// A promise ends with one outcome (core/Outcome.h) or a cancel. It is lazy: the work behind it
// starts when an action with an owner requests the outcome, and stops when nobody requests it any
// more. Deriving another promise costs little and doesn't start any work:
//
//   Promise<Table> album = catalog->albumP(id);
//   Promise<size_t> size = album->mapDataP([](Table album) { return album.length(); });
//
// The type of a promise names its data: one value, several as in `Promise<Table, bool>`, or void if
// only success or failure matters. A callback that can't accept these types doesn't compile.
// AnyPromise says nothing about its data. `Promise<Table>(any)` converts it without a check; if the
// data turns out to have another type, the callback isn't called, and the next promise gets an
// error.
//
// The compiler warns if the result of a function that returns a promise is ignored. A function that
// changes something returns a `Running<T>`, which is carried out even if nobody keeps it.
//
// A function that waits for several promises, one after another, is best written as a coroutine
// (Coroutine.h).
//
// An outcome is consumed by an action (LkPromiseAction.h). An action only requests the outcome
// after it has been given an owner: an object, a slot, or a pool that keeps its actions until they
// have run.
//
//   title->whenResolvedDo([this](const Outcome& outcome) { show(outcome); })->attachTo(this);
//
// An outcome is produced by a resolver. `promiseP` creates a simple one. Objects that need to know
// when to start and stop working derive from the class in PromiseResolver.h.
//
// Callbacks have typed parameters (core/Call.h). `mapDataP` passes the data values, the other
// functions pass the status and the values; a callback can also take one `const Outcome&`. If the
// values don't fit, the new promise ends with an error. The new promise's outcome depends on what
// the callback returns:
// - nothing: the outcome that the callback was given;
// - a promise: the outcome of that promise;
// - an Outcome: that outcome;
// - a plain value, or several as Values: these as data;
// - a Resolution (Resolution.h): any of these, for callbacks that decide between them.
//
// If the callback throws, the new promise ends with an error.
//
// Each thread has its own engine, which runs one callback at a time. All waiting transforms (the
// callbacks of derived promises) run before the actions. Within both groups, what was created first
// runs first.

#include "reactive/Coroutine.h"
#include "reactive/PromiseResolver.h"

namespace talvo {

namespace LkPromises {

constexpr double kMinimumPriority = -1000000;
/// Keeps a chain of promises alive without starting any work for it.
constexpr double kVeryLowPriority = kMinimumPriority + 1;
constexpr double kDefaultPriority = 1;
/// Resolvers only work for promises with at least this priority.
constexpr double kResolutionThreshold = kMinimumPriority + 10;

/// Returns a promise that is already canceled.
AnyPromise canceledPromiseP();
inline bool isPromise(const Value& value) noexcept { return value.as<LkPromise>() != nullptr; }

struct PromiseAndResolver {
  AnyPromise promise;
  Ref<LkPromiseResolver> resolver;
};
/// Creates a promise and the resolver that settles it. Keep the resolver: if it is dropped, the
/// promise is canceled at the next idle step. With `obeysStop`, the promise is also canceled as
/// soon as nobody requests its outcome any more.
[[nodiscard]] PromiseAndResolver promiseP(bool obeysStop = false);

struct ResolverLink {
  /// Whether the promise keeps the resolver alive.
  bool retained;
  /// Whether the resolver is closed if its promise is dropped while the resolver works for it.
  /// Otherwise only the resolver's `stopResolution` is called.
  bool closeTarget;
};
/// Creates a promise that `resolver` settles. Raises an Error if `resolver` already has a promise.
[[nodiscard]] AnyPromise promiseForResolverP(Ref<PromiseResolver> resolver, ResolverLink link);

/// Calls `fn` for each element of a list, or of the list that a promise brings. If `fn` returns
/// promises, at most `limit` of them are pending at any time. Resolves with `true` when all have
/// succeeded, or with the first outcome that isn't data. If the list has a field "n", that is its
/// length, and absent elements are included. Otherwise the list ends at its first absent element.
template <Callback F>
Promise<bool> allP(F fn, Value list, double limit = 1);
/// Calls `fn` for each element of a list, as `allP` does, and resolves with a list of the results.
template <Callback F>
Promise<Table> mapArrayP(F fn, Value list, double limit = 1);

/// Returns a promise that waits for all promises among the values, and for those inside tables. It
/// resolves with the values. Each promise among them is replaced by the first value of its data,
/// but a promise at the end of `values` by all values of its data. If a promise fails or is
/// canceled, the returned promise ends in the same way.
AnyPromise argTupleP(Values values);
/// Waits for the arguments as `argTupleP` does, then calls `fn` with their data. What `fn` returns
/// may contain promises again.
template <Callback F>
AnyPromise callP(F fn, Values arguments) {
  return argTupleP(std::move(arguments))->mapDataP_new(std::move(fn));
}
/// Waits for the function that the promise `fn` resolves with, and for the arguments. Then calls
/// the function with their data.
AnyPromise callP(const AnyPromise& fn, const Values& arguments);
/// Returns a version of `fn` that also accepts promises as arguments: `liftP(add)(widthP, 7)`.
template <Callback F>
auto liftP(F fn) {
  return [fn = std::move(fn)](const auto&... arguments) {
    return callP(fn, Values{Value(arguments)...});
  };
}
/// Returns a promise that resolves with a copy of the table in which each promise, at any depth, is
/// replaced by the first value of its data. Raises an Error if the table contains an event or a
/// behaviour.
Promise<Table> tableP(const Table& pattern);
/// Calls `step` again and again, waiting for each promise that it returns, until the first value of
/// the result is neither false nor absent. Resolves with that last result. Stops at the first
/// outcome that isn't data.
template <Callback F>
AnyPromise repeatUntilP(F step);

/// Creates a pool that keeps actions until they have run. Its `keptCount()` is the number of
/// actions in it.
Ref<Closeable> makeRunUntilDonePool();
/// Returns whether the thread's own pool is empty. If it isn't, and in debug mode, calls `report`
/// with a description of the oldest action in it and where it was added.
bool runUntilDoneIsEmpty(const std::function<void(std::string_view)>& report = nullptr);

/// The number of actions that were created and dropped without ever having an owner. In debug mode,
/// promises that were never used are counted too.
size_t DEBUG_getLimboCount();
/// Calls `fn` with the arguments and returns its result. Actions and promises that are dropped
/// unused meanwhile are neither counted nor reported to the console.
template <class F, class... A>
std::invoke_result_t<F, A...> suspendLimbo(F&& fn, A&&... arguments);

}  // namespace LkPromises

template <class... T>
struct Parameter<Promise<T...>> : Parameter<Ref<LkPromise>> {
  static Promise<T...> read(const Value& value) {
    return Promise<T...>(AnyPromise(value.as<LkPromise>()));
  }
};

// The rest only passes typed callbacks to the engine.

template <class... T>
template <Takes<T...> F>
AnyPromise PromiseMethods<T...>::mapDataP_new(F handler) const {
  return derive<AnyPromise>(Role::transform, detail::TupleMapping<F>{std::move(handler)});
}

template <class... T>
template <Callback F>
Promise<bool> PromiseMethods<T...>::mapAllP(F fn, double limit) const {
  return LkPromises::allP(std::move(fn), Value(self()), limit);
}

namespace detail {

struct LimboSuspension {
  LimboSuspension() noexcept;
  ~LimboSuspension();
};

AnyPromise repeat(std::function<Resolution()> step);

using ElementFunction = std::function<Resolution(const Value& element)>;
AnyPromise runInParallel(ElementFunction fn, Value list, double limit, bool collects);
template <class F>
ElementFunction elementFunction(F fn) {
  return [fn = std::move(fn)](const Value& element) mutable {
    return resolutionOf([&]() -> decltype(auto) { return callWith(fn, element); });
  };
}

}  // namespace detail

template <Callback F>
Promise<bool> LkPromises::allP(F fn, Value list, double limit) {
  return Promise<bool>(
      detail::runInParallel(detail::elementFunction(std::move(fn)), std::move(list), limit, false));
}

template <Callback F>
Promise<Table> LkPromises::mapArrayP(F fn, Value list, double limit) {
  return Promise<Table>(
      detail::runInParallel(detail::elementFunction(std::move(fn)), std::move(list), limit, true));
}

template <class F, class... A>
std::invoke_result_t<F, A...> LkPromises::suspendLimbo(F&& fn, A&&... arguments) {
  const detail::LimboSuspension suspension;
  return std::invoke(std::forward<F>(fn), std::forward<A>(arguments)...);
}

template <Callback F>
AnyPromise LkPromises::repeatUntilP(F step) {
  return detail::repeat(
      [step = detail::TupleMapping<F>{std::move(step)}]() mutable { return step.call(Args()); });
}

}  // namespace talvo
