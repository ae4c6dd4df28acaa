#pragma once

// The handle of a promise, and the functions that can be called on it. Include LkPromises.h instead
// of this file; it also explains what promises are.

#include "reactive/LkPromiseAction.h"
#include "reactive/Resolution.h"

namespace talvo {

class Packed;
template <class... T>
class Behavior;

namespace LkPromises {
/// Returns a promise that has already resolved.
AnyPromise resolvedPromiseP(Outcome outcome);
}  // namespace LkPromises

/// The functions that can be called on a promise: `album->mapDataP(...)`.
template <class... T>
class PromiseMethods {
 public:
  // Creating other promises from this one. If a callback returns nothing, the new promise gets the
  // same outcome as this one. If it throws, the new promise gets an error. LkPromises.h lists what
  // else a callback can return.

  /// Returns a promise with the result of calling `handler` with this promise's outcome. A cancel
  /// is passed on without a call.
  template <TakesOutcomeOf<T...> F>
  PromisedBy<F, T...> mapP(F handler) const {
    return derive<PromisedBy<F, T...>>(Role::transform, detail::Mapping<F>{std::move(handler)});
  }
  /// Returns a promise that waits for this promise, and then for `next`, whose outcome it gets. If
  /// this promise is canceled, so is the returned one.
  template <class... U>
  Promise<U...> mapP(Promise<U...> next) const {
    return derive<Promise<U...>>(Role::transform, detail::Following(std::move(next)));
  }
  /// Returns a promise with the result of calling `handler` with this promise's data. Any other
  /// outcome is passed on without a call.
  template <Takes<T...> F>
  PromisedBy<F, T...> mapDataP(F handler) const {
    return derive<PromisedBy<F, T...>>(Role::transform, detail::DataMapping<F>{std::move(handler)});
  }
  /// Returns a promise that waits for this promise, and then for `next`, whose outcome it gets. If
  /// this promise ends without data, its outcome is passed on.
  template <class... U>
  Promise<U...> mapDataP(Promise<U...> next) const {
    return derive<Promise<U...>>(Role::transform, detail::DataFollowing(std::move(next)));
  }
  /// Like `mapDataP`, for callbacks that return several promises, or tables that contain promises.
  /// The new promise waits for all of them and resolves with their data (see
  /// LkPromises::argTupleP).
  template <Takes<T...> F>
  AnyPromise mapDataP_new(F handler) const;
  /// Returns a promise with the same outcome. Calls `observer` before that promise resolves, also
  /// for a cancel, unless `observer` needs a status. What `observer` returns or throws is ignored.
  template <TakesOutcomeOf<T...> F>
  Promise<T...> observeP(F observer) const {
    return derive<Promise<T...>>(Role::observer, detail::Mapping<F>{std::move(observer)});
  }
  /// Returns a promise with the same outcome. Prints this outcome to the console, after `name`,
  /// when it is known.
  Promise<T...> debugP(std::string name) const {
    return derive<Promise<T...>>(Role::observer, detail::Printing{std::move(name)});
  }
  /// Returns a promise with this promise's outcome, but only resolves it after `waiter` has
  /// finished, successfully or not. If `waiter` is canceled, the new promise is canceled too.
  /// `waiter` is a promise, or a callback as for `mapP` that may return one.
  template <class W>
  Promise<T...> waitForP(W waiter) const {
    return mapP(std::move(waiter))->mapP(self());
  }
  /// Calls `process` with the data, waits until it has finished, and then calls `release` with the
  /// same data, whether `process` succeeded or not. Both functions return nothing or a promise.
  /// After `release` has finished, the new promise gets the outcome of `process`, or `true` if
  /// `process` returned nothing.
  template <Takes<T...> R, Takes<T...> F>
  PromisedBy<F, bool> usingDoP(R release, F process) const {
    auto processed =
        derive<PromisedBy<F, bool>>(Role::transform, detail::UsingStep<F>{std::move(process)});
    return PromisedBy<F, bool>(
        AnyPromise(promise().releaseAfter(processed, detail::UsingStep<R>{std::move(release)})));
  }
  /// Calls `process` with the data, waits until it has finished, and then closes the object that is
  /// the first data value. Resolves with the outcome of `process`.
  template <Takes<T...> F>
  PromisedBy<F, bool> usingDoP(F process) const {
    return usingDoP(detail::closeResource, std::move(process));
  }
  /// Calls `fn` for each element of the list that this promise brings; see LkPromises::allP.
  template <Callback F>
  Promise<bool> mapAllP(F fn, double limit = 1) const;

  /// Returns a behaviour that holds `value` until this promise resolves, and then its data or error
  /// (see LkReactivePromiseBridge.h).
  Behavior<T...> untilResolvedB(Packed value) const;

  // Consuming the outcome.

  /// Calls `callback` with the outcome, immediately if the promise has already resolved. Otherwise
  /// the returned action must be given an owner, such as with `attachTo`. If it is dropped without
  /// one, the callback is never called. A callback that needs a status isn't called for a cancel.
  template <TakesOutcomeOf<T...> F>
  [[nodiscard]] Ref<LkPromiseAction> whenResolvedDo(F callback) const {
    Ref<LkPromiseAction> action = make<detail::CallbackAction<F>>(std::move(callback));
    promise().addTarget(*action);
    return action;
  }
  /// Requests the outcome until the promise has resolved. The caller needn't keep the promise,
  /// since `pool` does. Without `pool`, the thread's own pool is used.
  void runUntilDone(Closeable* pool = nullptr) const {
    promise().actionWithoutCallback()->runUntilDone(pool);
  }
  /// Does the same as `runUntilDone`, and returns this promise.
  Running<T...> runUntilDoneP(Closeable* pool = nullptr) const { return {self(), pool}; }
  /// Requests the outcome until the promise has resolved or `owner` closes.
  Ref<LkPromiseAction> runAttachedTo(Closeable* owner) const {
    return promise().actionWithoutCallback()->attachTo(owner);
  }

  // The current state.

  bool isResolved() const noexcept { return promise().isResolved(); }
  bool isCanceled() const noexcept { return isResolved() && outcome().isCanceled(); }
  /// Raises an Error if the promise hasn't resolved yet.
  const Outcome& outcome() const { return promise().outcome(); }
  double priority() const noexcept { return promise().priority(); }

 private:
  using Role = LkPromise::Role;
  const Promise<T...>& self() const noexcept { return static_cast<const Promise<T...>&>(*this); }
  LkPromise& promise() const noexcept { return *self(); }
  template <class P, class F>
  P derive(Role role, F transform) const {
    auto made = make<detail::MappedPromise<F>>(role, std::move(transform));
    promise().addTarget(*made);
    return P(AnyPromise(Ref<LkPromise>(std::move(made))));
  }
};

template <>
class [[nodiscard]] Promise<> : public Ref<LkPromise>, public PromiseMethods<> {
 public:
  using Ref::Ref;
  Promise() noexcept = default;
  template <std::convertible_to<Ref<LkPromise>> R>
  requires(!std::derived_from<R, Promise>) Promise(R promise)
  noexcept : Ref(std::move(promise)) {}
  const PromiseMethods<>* operator->() const noexcept { return this; }
};

template <class... T>
class [[nodiscard]] Promise : public AnyPromise, public PromiseMethods<T...> {
 public:
  Promise() noexcept = default;
  Promise(std::nullptr_t) noexcept {}
  /// A promise that has already resolved with this outcome.
  Promise(Outcome outcome) : AnyPromise(LkPromises::resolvedPromiseP(std::move(outcome))) {}
  /// Converts from a promise whose data fits these types.
  template <class... U>
  requires(sizeof...(U) > 0 && detail::kTakesAll<std::tuple<T...>, U...>)
      Promise(Promise<U...> promise)
  noexcept : AnyPromise(std::move(promise)) {}
  /// Converts from a promise whose data types aren't known. They aren't checked until the data is
  /// used.
  template <class P>
  requires(std::same_as<P, AnyPromise> ||
           std::same_as<P, Running<>>) explicit Promise(P promise) noexcept
      : AnyPromise(std::move(promise)) {}

  const PromiseMethods<T...>* operator->() const noexcept { return this; }
};

/// A promise that is carried out even if nobody keeps it, so it may be dropped. Every function that
/// changes something returns one, whether it is a coroutine or not. An ordinary promise is
/// converted when it is returned:
///
///   Running<void> Album::renameP(std::string title) { return store_->setP(id_, title); }
template <class... T>
class Running : public Promise<T...> {
 public:
  /// Calls `promise->runUntilDone(pool)`. Takes a reference, because a coroutine that has ended
  /// immediately has already freed the memory for a copy.
  template <std::convertible_to<Promise<T...>> P>
  Running(const P& promise, Closeable* pool = nullptr) : Promise<T...>(promise) {
    (*this)->runUntilDone(pool);
  }
};

}  // namespace talvo
