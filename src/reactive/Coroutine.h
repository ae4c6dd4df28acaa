#pragma once

// Lets a function that returns a promise be a coroutine, so that code which waits reads from top to
// bottom:
//
//   Promise<std::string> titleP(Catalog& catalog, std::string albumId) {
//     Table album = co_await catalog.albumP(albumId);
//     if (album["title"].isAbsent()) co_return Outcome::error("It has no title.");
//     co_return album["title"].toText();
//   }
//
// `co_await promise` waits for the promise and returns its data: one value, or several as a tuple.
// If the promise ends in any other way, such as with an error or a cancel, the function ends there,
// and its own promise gets the same outcome. So `co_await Outcome::error("...")` ends a function
// that returns no data. `co_await settled(promise)` returns errors as well, so only a cancel ends
// the function.
//
// `co_return` takes data, an outcome, or another promise whose outcome is passed on. To return
// several values, `co_return` a promise or an outcome that has them. If the function throws, its
// promise gets an error outcome.
//
// The function runs immediately until it has to wait for the first time. After that it only
// continues while somebody needs its promise, like every callback of a promise. If the promise is
// dropped, the function's variables are destroyed, and nothing more of it runs. A function that
// changes something returns a `Running<T>` instead, which continues even if nobody keeps it.
//
// A parameter can't be a reference to a value: the caller's variable may be gone when the function
// continues. So parameters are values, pointers to constants, or references to objects, which are
// kept alive like the object whose method it is. A lambda can't be a coroutine, since its captures
// may be gone too, but it can call one.
//
// Easily overlooked:
// - Promises are lazy. Two promises that are created first and awaited afterwards run one after the
//   other. Use `allP` to run them in parallel.
// - After a cancel, only destructors run. Use `usingDoP` for cleaning up that takes time.
// - A callback that is given to other code may outlive the function. Capture `Ref(this)` in it,
//   not `this`.
// - Other code runs during a `co_await`. Don't hold a lock across it, nor a guard that restores
//   something in its destructor.
// - The caller never sees an exception that a coroutine throws. A function that raises an Error for
//   wrong arguments has to check them first and then call a coroutine.
// - An object that attaches its own coroutine to itself is never destroyed, since each keeps the
//   other alive. Use `whenResolvedDo([this] ...)->attachTo(this)` instead.

#include <array>
#include <coroutine>
#include <source_location>

#include "core/Universe.h"
#include "reactive/Promise.h"

namespace talvo {

/// For `co_await`: waits for a promise and returns its outcome, also if that is an error.
struct settled {
  explicit settled(AnyPromise promise) noexcept : promise(std::move(promise)) {}
  AnyPromise promise;
};

namespace detail {

/// The promise of a coroutine. Each `co_await` connects it to another source promise.
class CoroutinePromise final : public LkPromise {
 public:
  explicit CoroutinePromise(std::coroutine_handle<> frame) noexcept
      : LkPromise(Role::transform), frame_(frame) {}
  ~CoroutinePromise() override { dropTransform(); }

  // Waiting for a promise.

  enum class Takes : bool { data, errorsToo };
  /// Returns whether the coroutine can continue without waiting. Called before it is suspended.
  bool isReady(const AnyPromise& awaited, Takes takes);
  /// Resumes the coroutine when `awaited` has resolved. Called after it was suspended.
  void waitFor(const AnyPromise& awaited);
  Outcome take() noexcept { return std::exchange(received_, Outcome::canceled()); }

  /// Resolves this promise. Called when the coroutine has ended.
  void end(Resolution resolution) noexcept;
  /// Returns the exception that is being handled as an error outcome, and prints it to the console,
  /// since it is a programming error.
  Outcome thrown() noexcept;
  void setPosition(const std::source_location& where) noexcept { position_ = where; }

 private:
  bool continuesWith(const Outcome& outcome) const noexcept;
  Resolution transform(const Outcome& outcome) override;
  void dropTransform() override;
  std::string describeTransform() const override;

  std::coroutine_handle<> frame_;  // null once it has been destroyed
  Takes takes_ = Takes::data;
  Outcome received_ = Outcome::canceled();
  Resolution next_;  // the coroutine's answer for the engine
  bool isResumed_ = false;
  std::source_location position_;  // position of the last `co_await`
};

/// The awaiter of a promise: what `co_await` needs to suspend and resume the coroutine.
struct Awaiting {
  bool await_ready() const { return coroutine.isReady(promise, takes); }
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

// Checks that a coroutine's parameters live as long as it does.

template <class P>
inline constexpr bool kIsObject = std::derived_from<std::remove_cvref_t<P>, Object>;

/// Whether a value refers to memory that somebody else owns, as a std::string_view does.
template <class P>
inline constexpr bool kIsView = std::ranges::enable_borrowed_range<P> || std::same_as<P, Args>;
template <class T>
inline constexpr bool kIsView<std::initializer_list<T>> = true;
/// Whether a type is a template over a view, such as std::optional<std::string_view>.
template <class P>
inline constexpr bool kIsOfViews = false;
template <template <class...> class Of, class... T>
inline constexpr bool kIsOfViews<Of<T...>> = (kIsView<T> || ...);

/// Converts to any type. Stands for the fields in front of the one that is tested.
struct AnyField {
  template <class T>
  operator T() const;
};
/// Converts to any view, but to no other type. Used to test whether a struct's field is a view.
struct ViewField {
  template <class T>
  requires kIsView<T>
  operator T() const;
};
template <class P, size_t... before>
constexpr bool hasViewAfter(std::index_sequence<before...>) {
  return requires { P{(static_cast<void>(before), AnyField())..., ViewField()}; };
}
/// Whether one of a struct's first 12 fields is a view.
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
    // The type of a lambda is incomplete while its body is compiled, so its captures can't be
    // checked.
    if constexpr (!requires { sizeof(Value); }) return false;
    // References to a module's state are allowed, since it outlives all promises of its thread.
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

/// Stores what the coroutine returns until it has ended.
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

/// The class that the compiler uses to run a coroutine that returns a Promise<T...>. `objects` is
/// the number of its parameters that are objects and have to be kept alive.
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
    promise_->setPosition(where);
    return {{std::move(promise), *promise_}};
  }
  Awaited<> await_transform(Outcome outcome) const {
    return {{LkPromises::resolvedPromiseP(std::move(outcome)), *promise_}};
  }
  AwaitedOutcome await_transform(
      settled awaited,
      std::source_location where = std::source_location::current()) const noexcept {
    promise_->setPosition(where);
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
