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

#include "reactive/LkPromiseAction.h"
#include "reactive/PromiseResolver.h"
#include "reactive/Resolution.h"

namespace talvo {

/// What can be done with a promise: `album->mapDataP(...)`.
template <class... T>
class PromiseMethods {
 public:
  // New promises from this one.

  /// Maps every outcome but a cancel.
  template <TakesOutcomeOf<T...> F>
  PromisedBy<F, T...> mapP(F handler) const {
    return derive<PromisedBy<F, T...>>(Role::transform, detail::Mapping<F>{std::move(handler)});
  }
  template <class... U>
  Promise<U...> mapP(Promise<U...> promise) const {
    return derive<Promise<U...>>(Role::transform, detail::Following(std::move(promise)));
  }
  /// Maps data; every other outcome passes.
  template <Takes<T...> F>
  PromisedBy<F, T...> mapDataP(F handler) const {
    return derive<PromisedBy<F, T...>>(Role::transform, detail::DataMapping<F>{std::move(handler)});
  }
  template <class... U>
  Promise<U...> mapDataP(Promise<U...> promise) const {
    return derive<Promise<U...>>(Role::transform, detail::DataFollowing(std::move(promise)));
  }
  /// As `mapDataP`, for callbacks that return promises among their values, or tables that hold
  /// promises: the new promise waits for them and takes their data (see `argTupleP`).
  template <Takes<T...> F>
  AnyPromise mapDataP_new(F handler) const;
  /// Calls for every outcome, a cancel included, and passes it on. Failures of the observer are
  /// ignored.
  template <TakesOutcomeOf<T...> F>
  Promise<T...> observeP(F observer) const {
    return derive<Promise<T...>>(Role::observer, detail::Mapping<F>{std::move(observer)});
  }
  /// Prints the outcome under a name.
  Promise<T...> debugP(std::string name) const {
    return derive<Promise<T...>>(Role::observer, detail::Printing{std::move(name)});
  }
  /// Passes the outcome on once something else has finished, however that ends; but a cancel of
  /// what is waited for cancels. The waiter is a promise, or a callback that may return one.
  template <class W>
  Promise<T...> waitForP(W waiter) const {
    return mapP(std::move(waiter))->mapP(self());
  }
  /// Runs `process` on the data, then `release` on the same data whatever came of it; gives the
  /// outcome of `process` after `release` has finished. Both return nothing or a promise.
  template <Takes<T...> R, Takes<T...> F>
  PromisedBy<F, bool> usingDoP(R release, F process) const {
    auto processed =
        derive<PromisedBy<F, bool>>(Role::transform, detail::UsingStep<F>{std::move(process)});
    return PromisedBy<F, bool>(
        AnyPromise(promise().releaseAfter(processed, detail::UsingStep<R>{std::move(release)})));
  }
  /// The same, where releasing means closing the first data value.
  template <Takes<T...> F>
  PromisedBy<F, bool> usingDoP(F process) const {
    return usingDoP(detail::closeResource, std::move(process));
  }
  /// Runs `fn` over the elements of the list that this promise gives; see LkPromises::allP.
  template <Callback F>
  Promise<bool> mapAllP(F fn, double limit = 1) const;

  // Consuming.

  /// The action wants nothing until it is owned, and never runs when it is dropped unowned. On a
  /// promise that has resolved it runs at once.
  template <TakesOutcomeOf<T...> F>
  [[nodiscard]] Ref<LkPromiseAction> whenResolvedDo(F callback) const {
    Ref<LkPromiseAction> action = make<detail::CallbackAction<F>>(std::move(callback));
    promise().leadTo(*action);
    return action;
  }
  /// Wants the outcome until it is there, without anybody else having to hold on.
  void runUntilDone(Closeable* pool = nullptr) const { promise().wanted()->runUntilDone(pool); }
  /// The same, then gives this promise.
  Promise<T...> runUntilDoneP(Closeable* pool = nullptr) const {
    runUntilDone(pool);
    return self();
  }
  /// Wants the outcome as long as the owner is open.
  Ref<LkPromiseAction> runAttachedTo(Closeable* owner) const {
    return promise().wanted()->attachTo(owner);
  }

  // Looking.

  bool isResolved() const noexcept { return promise().isResolved(); }
  bool isCanceled() const noexcept { return isResolved() && outcome().isCanceled(); }
  /// Raises an Error while unresolved.
  const Outcome& outcome() const { return promise().outcome(); }
  double priority() const noexcept { return promise().priority(); }

 private:
  using Role = LkPromise::Role;
  const Promise<T...>& self() const noexcept { return static_cast<const Promise<T...>&>(*this); }
  LkPromise& promise() const noexcept { return *self(); }
  template <class P, class F>
  P derive(Role role, F transform) const {
    auto made = make<detail::MappedPromise<F>>(role, std::move(transform));
    promise().leadTo(*made);
    return P(AnyPromise(Ref<LkPromise>(std::move(made))));
  }
};

template <>
class Promise<> : public Ref<LkPromise>, public PromiseMethods<> {
 public:
  using Ref::Ref;
  Promise() noexcept = default;
  template <std::convertible_to<Ref<LkPromise>> R>
  requires(!std::derived_from<R, Promise>) Promise(R promise)
  noexcept : Ref(std::move(promise)) {}
  const PromiseMethods<>* operator->() const noexcept { return this; }
};

template <class... T>
class Promise : public AnyPromise, public PromiseMethods<T...> {
 public:
  Promise() noexcept = default;
  Promise(std::nullptr_t) noexcept {}
  /// One that has resolved.
  Promise(Outcome outcome);
  /// One whose data fit these types too.
  template <class... U>
  requires(sizeof...(U) > 0 && detail::kTakesAll<std::tuple<T...>, U...>)
      Promise(Promise<U...> promise)
  noexcept : AnyPromise(std::move(promise)) {}
  /// One of unknown data; takes your word for them.
  explicit Promise(std::same_as<AnyPromise> auto promise) noexcept
      : AnyPromise(std::move(promise)) {}

  const PromiseMethods<T...>* operator->() const noexcept { return this; }
};

namespace LkPromises {

constexpr double kMinimumPriority = -1000000;
/// Keeps a chain alive without starting any work for it.
constexpr double kVeryLowPriority = kMinimumPriority + 1;
constexpr double kDefaultPriority = 1;
/// From here on resolvers work.
constexpr double kResolutionThreshold = kMinimumPriority + 10;

AnyPromise resolvedPromiseP(Outcome outcome);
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
/// A copy of a table in which promises, at any depth, are replaced by their data.
Promise<Table> tableP(const Table& pattern);
/// Calls `step` until its first value is true, and gives that pass's outcome.
template <Callback F>
AnyPromise repeatUntilP(F step);

/// A pool that keeps actions until they have run; `keptCount()` says how many.
Ref<Closeable> makeRunUntilDonePool();
/// Whether the thread's own pool is empty. `report` is told of one action that isn't done.
bool runUntilDoneIsEmpty(const std::function<void(std::string_view)>& report = nullptr);

/// How many actions were made and dropped before anybody owned them; in debug mode also promises
/// that nobody used.
size_t DEBUG_getLimboCount();

}  // namespace LkPromises

template <class... T>
struct Parameter<Promise<T...>> : Parameter<Ref<LkPromise>> {
  static Promise<T...> read(const Value& value) {
    return Promise<T...>(AnyPromise(value.as<LkPromise>()));
  }
};

// What follows only carries typed callbacks into the engine.

template <class... T>
Promise<T...>::Promise(Outcome outcome)
    : AnyPromise(LkPromises::resolvedPromiseP(std::move(outcome))) {}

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
