#pragma once

// Promises: results that arrive later.
//
// A promise stands for one outcome (core/Outcome.h) or a cancel. It is lazy: the work behind it
// starts when an owned consumer wants the outcome and stops when nobody does any longer. Deriving a
// promise costs nothing and wants nothing:
//
//   Promise<Table> album = catalog->albumP(id);
//   Promise<size_t> size = album->mapDataP([](Table album) { return album.length(); });
//
// A promise says what data it brings: one value, or several as in `Promise<Table, bool>`, or void
// when only the end matters. A callback that can't take these doesn't compile. AnyPromise says
// nothing: what it brings is seen when it is there. `Promise<Table>(any)` takes your word for it; a
// wrong one is an error outcome.
//
// So a call that gives a promise can't ignore it. A function that changes something gives a
// `Running<T>`, which is carried out whoever keeps it.
//
// One that waits for several promises in turn is a coroutine (Coroutine.h).
//
// A consumer is an action (LkPromiseAction.h). It counts only once something owns it: an object, a
// slot, or a pool that runs its actions until they are done.
//
//   title->whenResolvedDo([this](const Outcome& outcome) { show(outcome); })->attachTo(this);
//
// The producing end is a resolver: `promiseP` makes the plain one; PromiseResolver.h is for objects
// that want to know when to start and to stop working.
//
// Callbacks. They take typed parameters (core/Call.h): those of `mapDataP` the data values, the
// others the status and the values; or one `const Outcome&`. Values that don't fit end the promise
// with an error. What a callback returns becomes the outcome: nothing keeps the outcome it was
// given; a promise is followed; an Outcome is taken as it is; a plain value, or several as Values,
// is data. One that decides between these returns a Resolution (Resolution.h). What it throws is an
// error outcome.
//
// Each thread has its own engine. All transforms that wait run before the actions, both in the
// order in which they were made, and never inside one another.

#include "reactive/Coroutine.h"
#include "reactive/PromiseResolver.h"

namespace talvo {

namespace LkPromises {

constexpr double kMinimumPriority = -1000000;
/// Keeps a chain alive without starting any work for it.
constexpr double kVeryLowPriority = kMinimumPriority + 1;
constexpr double kDefaultPriority = 1;
/// From here on resolvers work.
constexpr double kResolutionThreshold = kMinimumPriority + 10;

AnyPromise canceledPromiseP();
inline bool isPromise(const Value& value) noexcept { return value.as<LkPromise>() != nullptr; }

struct PromiseAndResolver {
  AnyPromise promise;
  Ref<LkPromiseResolver> resolver;
};
/// A promise and the resolver that settles it. Hold on to the resolver: when it is dropped, the
/// promise is canceled at the next idle step. One that obeys a stop cancels when nobody wants the
/// outcome any more.
[[nodiscard]] PromiseAndResolver promiseP(bool obeysStop = false);

struct ResolverLink {
  bool retained;     ///< the promise keeps the resolver
  bool closeTarget;  ///< the resolver closes when nobody wants the promise; otherwise it is only
                     ///< stopped
};
[[nodiscard]] AnyPromise promiseForResolverP(Ref<PromiseResolver> resolver, ResolverLink link);

/// Runs `fn` over the elements of a list, or of a promise of one, with at most `limit` of the
/// promises that it returns pending at a time. Gives ("data", true), or the first outcome that
/// isn't data. A list with a field "n" has that length, absent elements included; another ends at
/// its first absent element.
template <Callback F>
Promise<bool> allP(F fn, Value list, double limit = 1);
/// The same, giving the list of results.
template <Callback F>
Promise<Table> mapArrayP(F fn, Value list, double limit = 1);

/// The data of several values, some of which may be promises, or tables with promises in them: one
/// value of each but the last, all of the last. The first failure is the outcome.
AnyPromise argTupleP(Values values);
/// Calls `fn` with the data of the tuple. What it returns may again hold promises.
template <Callback F>
AnyPromise callP(F fn, Values arguments) {
  return argTupleP(std::move(arguments))->mapDataP_new(std::move(fn));
}
/// `fn` as a function that takes promises too: `liftP(add)(widthP, 7)`.
template <Callback F>
auto liftP(F fn) {
  return [fn = std::move(fn)](const auto&... arguments) {
    return callP(fn, Values{Value(arguments)...});
  };
}
/// A copy of a table in which promises, at any depth, are replaced by their data.
Promise<Table> tableP(const Table& pattern);
/// Calls `step` until its first value is true, and gives that pass's outcome.
template <Callback F>
AnyPromise repeatUntilP(F step);

/// A pool that keeps actions until they have run; `keptCount()` says how many.
Ref<Closeable> makeRunUntilDonePool();
/// Whether the thread's own pool is empty. `report` is told of one action that isn't done.
bool runUntilDoneIsEmpty(const std::function<void(std::string_view)>& report = nullptr);

// Limbo: where actions are that were dropped before anybody owned them; in debug mode also promises
// that nobody used.

/// How many there were.
size_t DEBUG_getLimboCount();
/// As long as it exists, they are neither counted nor told.
class LimboPause {
 public:
  LimboPause();
  ~LimboPause();
  LimboPause(const LimboPause&) = delete;

 private:
  const bool before_;
};
/// Calls the function meanwhile, and gives what it gives.
template <class F, class... A>
std::invoke_result_t<F, A...> suspendLimbo(F&& fn, A&&... arguments) {
  const LimboPause pause;
  return std::invoke(std::forward<F>(fn), std::forward<A>(arguments)...);
}

}  // namespace LkPromises

template <class... T>
struct Parameter<Promise<T...>> : Parameter<Ref<LkPromise>> {
  static Promise<T...> read(const Value& value) {
    return Promise<T...>(AnyPromise(value.as<LkPromise>()));
  }
};

// What follows only carries typed callbacks into the engine.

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

template <Callback F>
AnyPromise LkPromises::repeatUntilP(F step) {
  return detail::repeat(
      [step = detail::TupleMapping<F>{std::move(step)}]() mutable { return step.call(Args()); });
}

}  // namespace talvo
