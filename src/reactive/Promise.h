#pragma once

// The handle of a promise, and what can be done with it. LkPromises.h says what promises are;
// callers include that.

#include "reactive/LkPromiseAction.h"
#include "reactive/Resolution.h"

namespace talvo {

class Packed;
template <class... T>
class Behavior;

namespace LkPromises {
/// One that has resolved.
AnyPromise resolvedPromiseP(Outcome outcome);
}  // namespace LkPromises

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

  /// A behaviour that holds the value until the outcome is there, and then that
  /// (LkReactivePromiseBridge.h).
  Behavior<> untilResolvedB(Packed value) const;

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
  Running<T...> runUntilDoneP(Closeable* pool = nullptr) const { return {self(), pool}; }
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
  /// One that has resolved.
  Promise(Outcome outcome) : AnyPromise(LkPromises::resolvedPromiseP(std::move(outcome))) {}
  /// One whose data fit these types too.
  template <class... U>
  requires(sizeof...(U) > 0 && detail::kTakesAll<std::tuple<T...>, U...>)
      Promise(Promise<U...> promise)
  noexcept : AnyPromise(std::move(promise)) {}
  /// One of unknown data; takes your word for them.
  template <class P>
  requires(std::same_as<P, AnyPromise> ||
           std::same_as<P, Running<>>) explicit Promise(P promise) noexcept
      : AnyPromise(std::move(promise)) {}

  const PromiseMethods<T...>* operator->() const noexcept { return this; }
};

/// A promise that is carried out whoever keeps it, so that it may be dropped. Every function that
/// changes something gives one, be it a coroutine or not; a promise that it returns becomes one:
///
///   Running<void> Album::renameP(std::string title) { return store_->setP(id_, title); }
template <class... T>
class Running : public Promise<T...> {
 public:
  /// (By reference: a coroutine that has ended at once has no place left for a copy.)
  template <std::convertible_to<Promise<T...>> P>
  Running(const P& promise, Closeable* pool = nullptr) : Promise<T...>(promise) {
    (*this)->runUntilDone(pool);
  }
};

}  // namespace talvo
