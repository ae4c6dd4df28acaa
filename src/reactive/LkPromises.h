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
// A consumer is an action. It counts only once something owns it: an object, a slot, or a pool that
// runs its actions until they are done.
//
//   title->whenResolvedDo([this](const Outcome& outcome) { show(outcome); })->attachTo(this);
//
// The producing end is a resolver: `promiseP` makes the plain one, `PromiseResolver` is the base of
// objects that want to know when to start and to stop working.
//
// Callbacks. They take typed parameters (core/Call.h): those of `mapDataP` the data values, the
// others the status and the values; or one `const Outcome&`. Values that don't fit end the promise
// with an error. What a callback returns becomes the outcome: nothing keeps the outcome it was
// given; a promise is followed; an Outcome is taken as it is; a plain value, or several as Values,
// is data. A callback that decides between these returns a `Resolution`, or a `Resolved<Table>`,
// which says what data it may be. What it throws is an error outcome.
//
// Each thread has its own engine. All transforms that wait run before the actions, both in the
// order in which they were made, and never inside one another.

#include <functional>
#include <vector>

#include "core/Call.h"
#include "core/HxCloseSupport.h"
#include "core/Outcome.h"
#include "core/Takes.h"
#include "reactive/Holder.h"

namespace talvo {

class LkPromise;
class LkPromiseAction;
class LkPromiseResolver;
class PromiseResolver;
class PromiseEngine;

template <class... T>
class Promise;
using AnyPromise = Promise<>;
template <>
class Promise<> : public Ref<LkPromise> {
 public:
  using Ref::Ref;
  Promise() noexcept = default;
  Promise(const Ref<LkPromise>& promise) noexcept : Ref(promise) {}
  Promise(Ref<LkPromise>&& promise) noexcept : Ref(std::move(promise)) {}
};
template <class T>
Promise(const T& untyped) -> Promise<>;

/// How a promise is to end: with an outcome, as another promise will, or as its source did.
class Resolution {
 public:
  /// As the source did.
  Resolution() = default;
  Resolution(Outcome outcome) : outcome_(std::move(outcome)), kind_(Kind::outcome) {}
  Resolution(AnyPromise promise) : promise_(std::move(promise)), kind_(Kind::promise) {}

 private:
  friend class PromiseEngine;
  enum class Kind : uint8_t { same, outcome, promise };
  Outcome outcome_ = Outcome::canceled();
  AnyPromise promise_;
  Kind kind_ = Kind::same;
};

/// A resolution with data of these types, unless it is another outcome.
template <class... T>
class Resolved : public Resolution {
 public:
  template <std::convertible_to<T>... U>
  requires(!std::convertible_to<U, Resolution> && ...) Resolved(const U&... data)
      : Resolution(Outcome::data(T(data)...)) {}
  Resolved(Outcome outcome) : Resolution(std::move(outcome)) {}
  Resolved(Promise<T...> promise) : Resolution(std::move(promise)) {}
};
template <>
class Resolved<void> : public Resolution {
 public:
  Resolved() : Resolution(Outcome::data(true)) {}
  Resolved(Outcome outcome) : Resolution(std::move(outcome)) {}
};

namespace detail {

enum class Reads : uint8_t { dataOnly, statusAndValues };

template <class R>
Resolution toResolution(R&& result) {
  using T = std::remove_cvref_t<R>;
  if constexpr (std::same_as<T, Values>) {
    return Outcome("data", result);
  } else if constexpr (std::is_convertible_v<R, Resolution>) {
    return std::forward<R>(result);
  } else {
    return Outcome::data(Value(std::forward<R>(result)));
  }
}

template <class F>
concept TakesOutcome = std::is_invocable_v<F&, const Outcome&>;
template <class F>
concept NoPromise = !std::derived_from<F, AnyPromise>;

template <class R, class... Kept>
struct PromisedFor {
  using Type = std::conditional_t<std::is_convertible_v<R, Resolution> || std::same_as<R, Values>,
                                  AnyPromise, Promise<Declared<R>>>;
};
template <class... Kept>
struct PromisedFor<void, Kept...> {
  using Type = Promise<Kept...>;
};
template <class... T, class... Kept>
struct PromisedFor<Promise<T...>, Kept...> {
  using Type = Promise<T...>;
};
template <class... T, class... Kept>
struct PromisedFor<Resolved<T...>, Kept...> {
  using Type = Promise<T...>;
};
template <class F>
struct ResultFor {};
template <Callback F>
requires(!TakesOutcome<F>) struct ResultFor<F> {
  using Type = ResultOf<F>;
};
template <TakesOutcome F>
struct ResultFor<F> {
  using Type = std::invoke_result_t<F&, const Outcome&>;
};

/// Calls, and gives the result as a resolution.
template <class Call>
Resolution resolutionOf(Call call) {
  if constexpr (std::is_void_v<decltype(call())>) {
    call();
    return {};
  } else {
    return toResolution(call());
  }
}

/// Calls a callback with an outcome, as the manual above says.
template <class F>
Resolution resolveBy(F& callback, const Outcome& outcome, Reads reads, const char* operation) {
  if constexpr (TakesOutcome<F>) {
    return resolutionOf([&]() -> decltype(auto) { return callback(outcome); });
  } else {
    Args args = reads == Reads::dataOnly ? outcome.values() : outcome.statusAndValues();
    if (!fits<F>(args)) throw Error(std::string(operation) + ": " + misfitOf<F>(args));
    return resolutionOf([&]() -> decltype(auto) { return callFitting(callback, args); });
  }
}

}  // namespace detail

/// The promise of what a callback returns, and of `Kept` if that is nothing.
template <class F, class... Kept>
using PromisedBy =
    typename detail::PromisedFor<std::remove_cvref_t<typename detail::ResultFor<F>::Type>,
                                 Kept...>::Type;

/// Callbacks by status; "canceled" is the status of a cancel. Those of `mapP` may also be promises
/// to follow. An outcome whose status has no handler is left as it is.
///
///   promise->mapP(Handlers().on("error", [](std::string_view message) { return fallback; }));
class Handlers {
 public:
  /// The callback takes the values without their status.
  template <Callback F>
  Handlers&& on(std::string_view status, F callback) && {
    byStatus_.emplace_back(
        status, [callback = std::move(callback)](const Outcome& outcome) mutable {
          return detail::resolveBy(callback, outcome, detail::Reads::dataOnly, "Handlers");
        });
    return std::move(*this);
  }
  Handlers&& on(std::string_view status, AnyPromise promise) &&;

  Resolution operator()(const Outcome& outcome) const;

 private:
  std::vector<std::pair<std::string, std::function<Resolution(const Outcome&)>>> byStatus_;
};

/// What takes its outcome from a promise: another promise, or an action.
class PromiseTarget : public Closeable {
 protected:
  PromiseTarget();
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  friend class LkPromiseAction;
  friend class PromiseResolver;

  /// The source's outcome has come, and the target's turn.
  virtual void arrive(PromiseEngine& engine, const Outcome& outcome, bool fromQueue) = 0;
  virtual void failToArrive(PromiseEngine& engine, const std::string& message) = 0;
  /// The priority has changed and there is no source to pass it on to.
  virtual void priorityChanged() {}

  AnyPromise source_;                  // null once it has resolved
  PromiseTarget* previous_ = nullptr;  // among the source's targets, which it doesn't keep
  PromiseTarget* next_ = nullptr;
  Outcome arrived_ = Outcome::canceled();  // the source's outcome, while hasArrived_
  double priority_;
  uint64_t sequence_;
  bool hasArrived_ = false;
};

class LkPromise : public PromiseTarget {
 public:
  std::string_view className() const noexcept override { return "LkPromise"; }

  // New promises from this one.

  /// Maps every outcome but a cancel.
  template <detail::NoPromise F>
  PromisedBy<F> mapP(F handler);
  AnyPromise mapP(AnyPromise promise);
  /// Maps data; every other outcome passes.
  template <Callback F>
  PromisedBy<F> mapDataP(F handler);
  AnyPromise mapDataP(AnyPromise promise);
  /// As `mapDataP`, for callbacks that return promises among their values, or tables that hold
  /// promises: the new promise waits for them and takes their data (see `argTupleP`).
  template <Callback F>
  AnyPromise mapDataP_new(F handler);
  /// Calls for every outcome, a cancel included, and passes it on. Failures of the observer are
  /// ignored.
  template <class F>
  AnyPromise observeP(F observer);
  /// Prints the outcome under a name.
  AnyPromise debugP(std::string name);
  /// Passes the outcome on once something else has finished, however that ends; but a cancel of
  /// what is waited for cancels.
  AnyPromise waitForP(AnyPromise promise);
  template <detail::NoPromise F>
  AnyPromise waitForP(F waiter);
  /// Runs `process` on the data, then `release` on the same data whatever came of it; gives the
  /// outcome of `process` after `release` has finished. Both return nothing or a promise.
  template <Callback R, Callback P>
  AnyPromise usingDoP(R release, P process);
  /// The same, where releasing means closing the first data value.
  template <Callback P>
  AnyPromise usingDoP(P process);
  /// Runs `fn` over the elements of the list that this promise gives; see LkPromises::allP.
  template <Callback F>
  AnyPromise mapAllP(F fn, double limit = 1);

  // Consuming.

  /// The action wants nothing until it is owned, and never runs when it is dropped unowned. On a
  /// promise that has resolved it runs at once.
  template <class F>
  [[nodiscard]] Ref<LkPromiseAction> whenResolvedDo(F callback);
  /// Wants the outcome until it is there, without anybody else having to hold on.
  void runUntilDone(Closeable* pool = nullptr);
  /// The same, then gives this promise.
  AnyPromise runUntilDoneP(Closeable* pool = nullptr);
  /// Wants the outcome as long as the owner is open.
  Ref<LkPromiseAction> runAttachedTo(Closeable* owner);

  // Looking.

  bool isResolved() const noexcept { return isResolved_; }
  bool isCanceled() const noexcept { return isResolved_ && outcome_.isCanceled(); }
  /// Raises an Error while unresolved.
  const Outcome& outcome() const;
  double priority() const noexcept { return priority_; }

 protected:
  enum class Role : uint8_t { plain, transform, observer };
  explicit LkPromise(Role role = Role::plain);
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class PromiseResolver;
  friend class PromiseTarget;
  friend class LkPromiseAction;

  Ref<LkPromiseAction> consumedBy(Ref<LkPromiseAction> action);
  template <class F>
  AnyPromise derive(Role role, F transform);
  AnyPromise derived(AnyPromise promise);
  AnyPromise releaseAfter(AnyPromise processed, std::function<Resolution(const Outcome&)> release);
  /// For those that have a transform.
  virtual Resolution transform(const Outcome&) { return {}; }
  virtual void dropTransform() {}
  virtual std::string describeTransform() const { return "< unknown >"; }

  void arrive(PromiseEngine& engine, const Outcome& outcome, bool fromQueue) override;
  void failToArrive(PromiseEngine& engine, const std::string& message) override;
  void priorityChanged() override;
  void recalculatePriority();
  /// Of those that want this now; looks no further once it has found `enough`.
  double highestPriority(double enough) noexcept;

  PromiseTarget* firstTarget_ = nullptr;
  Ref<PromiseResolver> keptResolver_;    // of a resolver that the promise keeps
  PromiseResolver* resolver_ = nullptr;  // of any, while it may still resolve this
  Outcome outcome_ = Outcome::canceled();
  Role role_;
  bool isResolved_ = false;
  bool isUsed_ = false;
  bool lostTarget_ = false;  // one that went unclosed, and may have wanted this the most
};

/// Where an action is kept: it holds one at a time. A new action closes the one before; an action
/// that has run leaves its slot.
class ActionSlot {
 public:
  ActionSlot() = default;
  ~ActionSlot();
  ActionSlot(const ActionSlot&) = delete;
  ActionSlot& operator=(const ActionSlot&) = delete;
  LkPromiseAction* get() const noexcept { return action_.get(); }
  /// Closes the action.
  void clear();

 private:
  friend class LkPromiseAction;
  Ref<LkPromiseAction> action_;
};

/// The consuming end of a promise: a callback that runs once with its outcome.
class LkPromiseAction : public PromiseTarget {
 public:
  std::string_view className() const noexcept override { return "LkPromiseAction"; }

  /// The owner keeps the action until it has run, and closes it when it closes itself.
  Ref<LkPromiseAction> attachTo(Closeable* owner);
  /// The slot keeps it; an owner, if given, closes it.
  Ref<LkPromiseAction> attachTo(Closeable* owner, ActionSlot& slot);
  Ref<LkPromiseAction> attachTo(ActionSlot& slot) { return attachTo(nullptr, slot); }
  /// The pool (the thread's own by default) keeps the action until it has run.
  Ref<LkPromiseAction> runUntilDone(Closeable* pool = nullptr);

  /// How much the outcome is wanted: higher comes first; 1 is usual. Takes effect once owned.
  Ref<LkPromiseAction> setPriority(double priority);
  Ref<LkPromiseAction> suppressCloseLogging();
  bool isWaiting() const noexcept { return state_ == State::waiting; }

 protected:
  /// For the nodes that the callback refers to.
  Holder holder_;
  void onClose() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class ActionSlot;
  enum class State : uint8_t { waiting, handedOver, done };

  virtual void run(const Outcome& outcome) = 0;
  virtual void dropCallback() = 0;
  virtual std::string describeCallback() const = 0;

  void arrive(PromiseEngine& engine, const Outcome& outcome, bool fromQueue) override;
  void failToArrive(PromiseEngine& engine, const std::string& message) override;
  void finish(const Outcome& outcome);
  Ref<LkPromiseAction> self() { return Ref<LkPromiseAction>(this); }
  void takeOwnership();
  void keepIn(Closeable* keeper, bool closesThis);
  void disown();

  double priorityWhenOwned_ = 1;
  Weak<Closeable> keeper_;  // while isKept_
  uint32_t ticket_ = 0;
  ActionSlot* slot_ = nullptr;
  State state_ = State::waiting;
  bool isOwned_ = false;
  bool isKept_ = false;
  bool suppressesCloseLogging_ = false;
};

/// The producing end of a promise, for objects that work on demand. Derive from it, link it with
/// LkPromises::promiseForResolverP, and resolve once. Closing it cancels a promise that still
/// waits.
class PromiseResolver : public Closeable {
 public:
  /// Somebody wants the outcome this much; called again whenever the priority changes.
  virtual void startResolution(double priority) { (void)priority; }
  /// Nobody wants it any longer.
  virtual void stopResolution() { close(); }

  /// Settles the promise, or makes it follow another, then closes this. Raises an Error when that
  /// is no longer possible.
  void resolvePromise(Resolution resolution);
  /// False once the promise has resolved, has gone, or this has closed.
  bool canResolvePromise() const noexcept;

 protected:
  void beginClosing() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class LkPromise;
  void recalculate();
  void stop();
  /// Neither knows the other any more; gives the promise.
  AnyPromise disconnect();

  LkPromise* promise_ = nullptr;
  double startedWith_ = 0;
  bool isStarted_ = false;
  bool wasLinked_ = false;
  bool closesWithPromise_ = false;
};

/// The plain resolver: whoever has the result calls it.
class LkPromiseResolver final : public PromiseResolver {
 public:
  explicit LkPromiseResolver(bool obeysStop) : obeysStop_(obeysStop) {}
  std::string_view className() const noexcept override { return "LkPromiseResolver"; }
  /// Settles the promise if it can still be; raises an Error when called twice.
  void resolve(Resolution resolution);
  void stopResolution() override;

 private:
  bool obeysStop_;
  bool wasCalled_ = false;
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
AnyPromise allP(F fn, Value list, double limit = 1);
/// The same, giving the list of results.
template <Callback F>
AnyPromise mapArrayP(F fn, Value list, double limit = 1);

/// The data of several values, some of which may be promises, or tables with promises in them: one
/// value of each but the last, all of the last. The first failure is the outcome.
AnyPromise argTupleP(Values values);
/// Calls `fn` with the data of the tuple. What it returns may again hold promises.
template <Callback F>
AnyPromise callP(F fn, Values arguments);
/// A copy of a table in which promises are replaced by their data.
AnyPromise tableP(const Value& table);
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

/// A promise that brings data of these types; see LkPromise for what it offers.
template <class... T>
class Promise : public AnyPromise {
 public:
  Promise() noexcept = default;
  Promise(std::nullptr_t) noexcept {}
  Promise(Outcome outcome) : AnyPromise(LkPromises::resolvedPromiseP(std::move(outcome))) {}
  explicit Promise(std::same_as<AnyPromise> auto promise) : AnyPromise(std::move(promise)) {}
  template <class... U>
  requires(sizeof...(U) > 0 && detail::kTakesAll<std::tuple<T...>, U...>)
      Promise(const Promise<U...>& promise)
      : AnyPromise(static_cast<const AnyPromise&>(promise)) {}

  const Promise* operator->() const noexcept { return this; }

  template <detail::NoPromise F>
  PromisedBy<F, T...> mapP(F handler) const {
    return PromisedBy<F, T...>(AnyPromise(get()->mapP(std::move(handler))));
  }
  template <class... U>
  Promise<U...> mapP(const Promise<U...>& promise) const {
    return Promise<U...>(get()->mapP(promise));
  }
  template <Takes<T...> F>
  PromisedBy<F, T...> mapDataP(F handler) const {
    return PromisedBy<F, T...>(AnyPromise(get()->mapDataP(std::move(handler))));
  }
  template <class... U>
  Promise<U...> mapDataP(const Promise<U...>& promise) const {
    return Promise<U...>(get()->mapDataP(promise));
  }
  template <Takes<T...> F>
  AnyPromise mapDataP_new(F handler) const {
    return get()->mapDataP_new(std::move(handler));
  }
  template <Takes<T...> P>
  AnyPromise usingDoP(P process) const {
    return get()->usingDoP(std::move(process));
  }
  template <Takes<T...> R, Takes<T...> P>
  AnyPromise usingDoP(R release, P process) const {
    return get()->usingDoP(std::move(release), std::move(process));
  }
  template <class F>
  Promise observeP(F observer) const {
    return Promise(get()->observeP(std::move(observer)));
  }
  Promise debugP(std::string name) const { return Promise(get()->debugP(std::move(name))); }
  template <class F>
  Promise waitForP(F waiter) const {
    return Promise(get()->waitForP(std::move(waiter)));
  }
  template <Callback F>
  AnyPromise mapAllP(F fn, double limit = 1) const {
    return get()->mapAllP(std::move(fn), limit);
  }
  template <class F>
  [[nodiscard]] Ref<LkPromiseAction> whenResolvedDo(F callback) const {
    return get()->whenResolvedDo(std::move(callback));
  }
  void runUntilDone(Closeable* pool = nullptr) const { get()->runUntilDone(pool); }
  Promise runUntilDoneP(Closeable* pool = nullptr) const {
    return Promise(get()->runUntilDoneP(pool));
  }
  Ref<LkPromiseAction> runAttachedTo(Closeable* owner) const { return get()->runAttachedTo(owner); }
  void close() const { get()->close(); }

  bool isResolved() const noexcept { return get()->isResolved(); }
  bool isCanceled() const noexcept { return get()->isCanceled(); }
  const Outcome& outcome() const { return get()->outcome(); }
  double priority() const noexcept { return get()->priority(); }
};

template <class... T>
struct Parameter<Promise<T...>> : Parameter<Ref<LkPromise>> {
  static Promise<T...> read(const Value& value) {
    return Promise<T...>(AnyPromise(value.as<LkPromise>()));
  }
};

// What follows only carries typed callbacks into the engine.

namespace detail {

std::string describeCallable(const std::type_info& type);

/// A promise with a transform: any callable from an Outcome to a Resolution.
template <class F>
class MappedPromise final : public LkPromise {
 public:
  MappedPromise(Role role, F transform) : LkPromise(role), transform_(std::move(transform)) {}

 private:
  Resolution transform(const Outcome& outcome) override { return (*transform_)(outcome); }
  void dropTransform() override { transform_.reset(); }
  std::string describeTransform() const override { return describeCallable(typeid(F)); }
  std::optional<F> transform_;
};

template <class F>
class CallbackAction final : public LkPromiseAction {
 public:
  explicit CallbackAction(F callback) { callback_.emplace(holder_, std::move(callback)); }

 private:
  void run(const Outcome& outcome) override {
    // One that wants values isn't called for a cancel, which has none.
    if constexpr (!TakesOutcome<F>)
      if (outcome.isCanceled() && !fits<F>(Args())) return;
    resolveBy(callback_->callable, outcome, Reads::statusAndValues, "whenResolvedDo");
  }
  void dropCallback() override { callback_.reset(); }
  std::string describeCallback() const override { return describeCallable(typeid(F)); }
  std::optional<Held<F>> callback_;
};

/// A callback that returns nothing means "done"; one that returns a promise is waited for.
template <class F>
Resolution processWith(F& callback, const Outcome& outcome, const char* operation) {
  using R = ResultOf<F>;
  static_assert(std::is_void_v<R> || std::is_convertible_v<R, AnyPromise>,
                "Release and process functions should return a promise or nothing.");
  Resolution resolution = resolveBy(callback, outcome, Reads::dataOnly, operation);
  if constexpr (std::is_void_v<R>) {
    return Outcome::data(true);
  } else {
    return resolution;
  }
}

/// The values that a callback returned, promises among them; see `argTupleP`.
Resolution resolveTuple(Values values);
template <class F>
Resolution resolveTupleBy(F& callback, Args args) {
  using R = std::remove_cvref_t<ResultOf<F>>;
  if constexpr (std::is_void_v<R> || std::is_convertible_v<R, Resolution>) {
    return resolutionOf([&]() -> decltype(auto) { return callWith(callback, args); });
  } else {
    return resolveTuple(callForValues(callback, args));
  }
}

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

template <class F>
AnyPromise LkPromise::derive(Role role, F transform) {
  return derived(make<detail::MappedPromise<F>>(role, std::move(transform)));
}

template <detail::NoPromise F>
PromisedBy<F> LkPromise::mapP(F handler) {
  return PromisedBy<F>(
      derive(Role::transform, [handler = std::move(handler)](const Outcome& outcome) mutable {
        return detail::resolveBy(handler, outcome, detail::Reads::statusAndValues, "mapP");
      }));
}

template <Callback F>
PromisedBy<F> LkPromise::mapDataP(F handler) {
  return PromisedBy<F>(
      derive(Role::transform, [handler = std::move(handler)](const Outcome& outcome) mutable {
        if (!outcome.isData()) return Resolution();
        return detail::resolveBy(handler, outcome, detail::Reads::dataOnly, "mapDataP");
      }));
}

template <Callback F>
AnyPromise LkPromise::mapDataP_new(F handler) {
  return derive(Role::transform, [handler = std::move(handler)](const Outcome& outcome) mutable {
    if (!outcome.isData()) return Resolution();
    return detail::resolveTupleBy(handler, outcome.values());
  });
}

template <class F>
AnyPromise LkPromise::observeP(F observer) {
  return derive(Role::observer, [observer = std::move(observer)](const Outcome& outcome) mutable {
    return detail::resolveBy(observer, outcome, detail::Reads::statusAndValues, "observeP");
  });
}

template <detail::NoPromise F>
AnyPromise LkPromise::waitForP(F waiter) {
  return mapP(std::move(waiter))->mapP(AnyPromise(this));
}

template <Callback R, Callback P>
AnyPromise LkPromise::usingDoP(R release, P process) {
  AnyPromise processed =
      derive(Role::transform, [process = std::move(process)](const Outcome& outcome) mutable {
        if (!outcome.isData()) return Resolution();
        return detail::processWith(process, outcome, "usingDoP");
      });
  return releaseAfter(processed, [release = std::move(release)](const Outcome& outcome) mutable {
    return detail::processWith(release, outcome, "usingDoP");
  });
}

template <Callback P>
AnyPromise LkPromise::usingDoP(P process) {
  return usingDoP(
      [](Value resource) {
        if (auto* closeable = resource.as<Closeable>()) closeable->close();
      },
      std::move(process));
}

template <Callback F>
AnyPromise LkPromise::mapAllP(F fn, double limit) {
  return LkPromises::allP(std::move(fn), Value(AnyPromise(this)), limit);
}

template <class F>
Ref<LkPromiseAction> LkPromise::whenResolvedDo(F callback) {
  return consumedBy(make<detail::CallbackAction<F>>(std::move(callback)));
}

template <Callback F>
AnyPromise LkPromises::allP(F fn, Value list, double limit) {
  return detail::runInParallel(detail::elementFunction(std::move(fn)), std::move(list), limit,
                               false);
}

template <Callback F>
AnyPromise LkPromises::mapArrayP(F fn, Value list, double limit) {
  return detail::runInParallel(detail::elementFunction(std::move(fn)), std::move(list), limit,
                               true);
}

template <Callback F>
AnyPromise LkPromises::repeatUntilP(F step) {
  return detail::repeat(
      [step = std::move(step)]() mutable { return detail::resolveTupleBy(step, Args()); });
}

template <Callback F>
AnyPromise LkPromises::callP(F fn, Values arguments) {
  return argTupleP(std::move(arguments))->mapDataP_new(std::move(fn));
}

}  // namespace talvo
