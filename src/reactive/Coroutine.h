#pragma once

// Functions that wait. One that returns a promise may be a coroutine, and reads from top to bottom:
//
//   Promise<std::string> titleP(Catalog& catalog, std::string albumId) {
//     Table album = co_await catalog.albumP(albumId);
//     if (album["title"].isAbsent()) co_return Outcome::error("It has no title.");
//     co_return album["title"].toText();
//   }
//
// `co_await` gives a promise's data, several as a tuple. With any other outcome the function ends,
// and its promise has that outcome; so `co_await Outcome::error("...")` ends one that gives
// nothing. `co_await settled(promise)` gives errors too, so only a cancel ends it. What it throws
// is an error outcome. `co_return` takes data, an outcome, or another promise, as which it then
// ends: the way to pass on several values.
//
// It runs at once up to the first promise that has no outcome yet, and from there on only while
// somebody wants its own promise, like every callback of a promise. When that promise is dropped,
// the function's variables go, and nothing more of it runs. One that changes something returns a
// `Running<T>`, which goes on whoever keeps it.
//
// Its parameters live as long as it does: objects, its own among them, are kept; all else has to be
// a value, or a pointer to a constant. So a lambda can't be a coroutine; it may call one.
//
// What is easily overlooked:
// - Promises are lazy: two that are made first and then awaited run one after the other. `allP`
//   runs them side by side.
// - After a cancel nothing runs but destructors. Clean-up that waits needs `usingDoP`.
// - A callback that is given away may outlive the function: it captures `Ref(this)`, not `this`.
// - Others run during a `co_await`: hold no lock across it, nor a guard that sets something back.
// - What a coroutine throws, its caller never sees. A function that raises an Error for its
//   arguments checks them, then calls a coroutine.
// - An object that attaches its own coroutine to itself never goes, since each keeps the other. It
//   listens instead: `whenResolvedDo([this] ...)->attachTo(this)`.

#include <array>
#include <coroutine>
#include <source_location>

#include "core/Universe.h"
#include "reactive/Promise.h"

namespace talvo {

/// For `co_await`: whatever a promise ends with, unless it is a cancel.
struct settled {
  explicit settled(AnyPromise promise) noexcept : promise(std::move(promise)) {}
  AnyPromise promise;
};

namespace detail {

/// The promise of a coroutine: it takes one outcome after the other.
class CoroutinePromise final : public LkPromise {
 public:
  explicit CoroutinePromise(std::coroutine_handle<> frame) noexcept
      : LkPromise(Role::transform), frame_(frame) {}
  ~CoroutinePromise() override { dropTransform(); }

  // What the coroutine waits for.

  enum class Takes : bool { data, errorsToo };
  /// Whether it is there already, and the coroutine can go on.
  bool isThere(const AnyPromise& awaited, Takes takes);
  /// The coroutine has been suspended until it is.
  void waitFor(const AnyPromise& awaited);
  Outcome take() noexcept { return std::exchange(received_, Outcome::canceled()); }

  /// The coroutine has come to its end.
  void end(Resolution resolution) noexcept;
  /// What is thrown is a programming error: the console tells, as of other callbacks.
  Outcome thrown() noexcept;
  void noteWhere(const std::source_location& where) noexcept { where_ = where; }

 private:
  bool goesOnWith(const Outcome& outcome) const noexcept;
  Resolution transform(const Outcome& outcome) override;
  void dropTransform() override;
  std::string describeTransform() const override;

  std::coroutine_handle<> frame_;  // null once it has gone
  Takes takes_ = Takes::data;
  Outcome received_ = Outcome::canceled();
  Resolution next_;  // from the coroutine, for the engine
  bool isResumed_ = false;
  std::source_location where_;  // of the last `co_await`
};

/// What `co_await` does with a promise.
struct Awaiting {
  bool await_ready() const { return coroutine.isThere(promise, takes); }
  void await_suspend(std::coroutine_handle<>) const { coroutine.waitFor(promise); }

  AnyPromise promise;
  CoroutinePromise& coroutine;
  CoroutinePromise::Takes takes = CoroutinePromise::Takes::data;
};
template <class... T>
struct Awaited : Awaiting {
  auto await_resume() const {
    using Data = std::tuple<T...>;
    const Outcome outcome = coroutine.take();
    if constexpr (sizeof...(T) == 0) {
      return outcome[0];
    } else if constexpr (std::same_as<Data, std::tuple<void>>) {
      return;
    } else {
      auto read = [](const T&... values) { return Data(values...); };
      const Args data = outcome.values();
      if (!fits<decltype(read)>(data)) throw Error("co_await: " + misfitOf<decltype(read)>(data));
      if constexpr (sizeof...(T) == 1) {
        return std::get<0>(callFitting(read, data));
      } else {
        return callFitting(read, data);
      }
    }
  }
};
struct AwaitedOutcome : Awaiting {
  Outcome await_resume() const noexcept { return coroutine.take(); }
};

// Which parameters live as long as the coroutine.

template <class P>
inline constexpr bool kIsObject = std::derived_from<std::remove_cvref_t<P>, Object>;

/// Whether a value refers to what somebody else owns, as a std::string_view does.
template <class P>
inline constexpr bool kIsView = std::ranges::enable_borrowed_range<P> || std::same_as<P, Args>;
template <class T>
inline constexpr bool kIsView<std::initializer_list<T>> = true;
/// Whether it is a std::optional of a view, or another template's.
template <class P>
inline constexpr bool kIsOfViews = false;
template <template <class...> class Of, class... T>
inline constexpr bool kIsOfViews<Of<T...>> = (kIsView<T> || ...);

/// For any field of a struct, and for one that is a view.
struct AnyField {
  template <class T>
  operator T() const;
};
struct ViewField {
  template <class T>
  requires kIsView<T>
  operator T() const;
};
template <class P, size_t... before>
constexpr bool hasViewAfter(std::index_sequence<before...>) {
  return requires { P{(static_cast<void>(before), AnyField())..., ViewField()}; };
}
/// Whether one of a struct's first fields is a view.
template <class P>
constexpr bool hasView() {
  if constexpr (!std::is_aggregate_v<P>) return false;
  return []<size_t... i>(std::index_sequence<i...>) {
    return (hasViewAfter<P>(std::make_index_sequence<i>()) || ...);
  }
  (std::make_index_sequence<12>());
}

template <class P>
constexpr bool livesOn() {
  using Pointee = std::remove_pointer_t<P>;
  if constexpr (std::is_reference_v<P>) {
    using Value = std::remove_cvref_t<P>;
    // Nobody knows yet what a lambda captures whose body is being read.
    if constexpr (!requires { sizeof(Value); }) return false;
    // A module's state outlives all promises of its thread.
    else
      return kIsObject<P> || std::derived_from<Value, ModuleState> || std::is_empty_v<Value>;
  } else if constexpr (std::is_pointer_v<P>) {
    return std::is_function_v<Pointee> || (std::is_const_v<Pointee> && !kIsObject<Pointee>);
  } else {
    return !kIsView<P> && !kIsOfViews<P> && !hasView<P>();
  }
}
template <class P>
concept LivesOn = livesOn<P>();

/// What a coroutine gives.
template <class... T>
class CoroutineResult {
 public:
  void return_value(Resolved<T...> result) { result_ = std::move(result); }

 protected:
  Resolution result_;
};
template <>
class CoroutineResult<> {
 public:
  void return_value(Resolution result) { result_ = std::move(result); }

 protected:
  Resolution result_;
};
template <>
class CoroutineResult<void> {
 public:
  void return_void() const noexcept {}

 protected:
  Resolution result_ = Outcome::data(true);
};

/// What the compiler asks about a coroutine that returns a Promise<T...> and is given this many
/// objects.
template <size_t objects, class... T>
class Coroutine : public CoroutineResult<T...> {
 public:
  template <class... P>
  explicit Coroutine(const P&... parameters) {
    size_t count = 0;
    (keep(parameters, count), ...);
  }

  static void* operator new(size_t size) { return Pool::allocate(size); }
  static void operator delete(void* memory, size_t size) noexcept { Pool::release(memory, size); }

  Promise<T...> get_return_object() {
    auto promise = make<CoroutinePromise>(std::coroutine_handle<Coroutine>::from_promise(*this));
    promise_ = promise.get();
    return Promise<T...>(AnyPromise(Ref<LkPromise>(std::move(promise))));
  }
  std::suspend_never initial_suspend() const noexcept { return {}; }
  auto final_suspend() noexcept {
    struct End {
      Coroutine& self;
      bool await_ready() const noexcept { return false; }
      void await_suspend(std::coroutine_handle<>) const noexcept {
        self.promise_->end(std::move(self.result_));
      }
      void await_resume() const noexcept {}
    };
    return End{*this};
  }
  void unhandled_exception() noexcept { this->result_ = promise_->thrown(); }

  template <class... U>
  Awaited<U...> await_transform(
      Promise<U...> promise,
      std::source_location where = std::source_location::current()) const noexcept {
    promise_->noteWhere(where);
    return {{std::move(promise), *promise_}};
  }
  Awaited<> await_transform(Outcome outcome) const {
    return {{LkPromises::resolvedPromiseP(std::move(outcome)), *promise_}};
  }
  AwaitedOutcome await_transform(
      settled awaited,
      std::source_location where = std::source_location::current()) const noexcept {
    promise_->noteWhere(where);
    return {{std::move(awaited.promise), *promise_, CoroutinePromise::Takes::errorsToo}};
  }

 private:
  template <class P>
  void keep(const P& parameter, size_t& count) {
    if constexpr (kIsObject<P>) kept_[count++] = Ref<const Object>(&parameter);
  }
  std::array<Ref<const Object>, objects> kept_;
  CoroutinePromise* promise_ = nullptr;
};

}  // namespace detail

}  // namespace talvo

template <class... T, class... P>
struct std::coroutine_traits<talvo::Promise<T...>, P...> {
  static_assert(
      (talvo::detail::LivesOn<P> && ...),
      "A coroutine's parameters have to live as long as it does. Take a std::string for a "
      "std::string_view, a Ref<T> for a T*, and a value for a reference; a lambda has to "
      "call a coroutine instead of being one.");
  using promise_type =
      talvo::detail::Coroutine<(size_t(talvo::detail::kIsObject<P>) + ... + 0), T...>;
};
template <class... T, class... P>
struct std::coroutine_traits<talvo::Running<T...>, P...>
    : std::coroutine_traits<talvo::Promise<T...>, P...> {};
