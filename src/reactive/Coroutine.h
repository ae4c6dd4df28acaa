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
// and its promise has that outcome; `co_await settled(promise)` gives errors too, so only a
// cancel ends it. What it throws is an error outcome.
//
// It runs at once up to the first promise that has no outcome yet, and from there on only while
// somebody wants its own promise, like every callback of a promise. When that promise is dropped,
// the function's variables go, and nothing more of it runs.
//
// Its parameters live as long as it does: objects, its own among them, are kept; all else has to be
// a value, or a pointer to a constant. So a lambda that captures something can't be a coroutine; it
// may call one.

#include <array>
#include <coroutine>
#include <source_location>

#include "reactive/LkPromises.h"

namespace talvo {

/// A promise that is kept at work until it is done, whoever keeps it.
template <class... T>
class Running : public Promise<T...> {
 public:
  explicit Running(Promise<T...> promise) noexcept : Promise<T...>(std::move(promise)) {}
};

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

/// What `co_await` does with a promise of these data.
template <class... T>
struct Awaited {
  bool await_ready() const { return waiting.isThere(promise, CoroutinePromise::Takes::data); }
  void await_suspend(std::coroutine_handle<>) const { waiting.waitFor(promise); }
  auto await_resume() const {
    using Data = std::tuple<T...>;
    const Outcome outcome = waiting.take();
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

  AnyPromise promise;
  CoroutinePromise& waiting;
};
struct AwaitedOutcome {
  bool await_ready() const { return waiting.isThere(promise, CoroutinePromise::Takes::errorsToo); }
  void await_suspend(std::coroutine_handle<>) const { waiting.waitFor(promise); }
  Outcome await_resume() const noexcept { return waiting.take(); }

  AnyPromise promise;
  CoroutinePromise& waiting;
};

template <class P>
inline constexpr bool kIsObject = std::derived_from<std::remove_cvref_t<P>, Object>;
/// Whether a parameter lives as long as the coroutine: an object, which is kept, or a value.
template <class P>
inline constexpr bool kLivesOn =
    std::is_reference_v<P> ? kIsObject<P> || std::is_empty_v<std::remove_cvref_t<P>>
                           : !std::is_convertible_v<P, const Object*> &&
                                 !std::same_as<P, std::string_view> && !std::same_as<P, Args>;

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
    return makePromise(std::coroutine_handle<Coroutine>::from_promise(*this));
  }
  Promise<T...> makePromise(std::coroutine_handle<> frame) {
    auto promise = make<CoroutinePromise>(frame);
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
    return {std::move(promise), *promise_};
  }
  Awaited<> await_transform(Outcome outcome) const {
    return {LkPromises::resolvedPromiseP(std::move(outcome)), *promise_};
  }
  AwaitedOutcome await_transform(
      settled awaited,
      std::source_location where = std::source_location::current()) const noexcept {
    promise_->noteWhere(where);
    return {std::move(awaited.promise), *promise_};
  }

 private:
  template <class P>
  void keep(const P& parameter, size_t& count) {
    if constexpr (kIsObject<P>) kept_[count++] = Ref<const Object>(&parameter);
  }
  std::array<Ref<const Object>, objects> kept_;
  CoroutinePromise* promise_ = nullptr;
};

/// The same for a command.
template <size_t objects, class... T>
class Command final : public Coroutine<objects, T...> {
 public:
  using Coroutine<objects, T...>::Coroutine;
  Running<T...> get_return_object() {
    Promise<T...> promise = this->makePromise(std::coroutine_handle<Command>::from_promise(*this));
    promise->runUntilDone();
    return Running<T...>(std::move(promise));
  }
};

}  // namespace detail

}  // namespace talvo

template <class... T, class... P>
struct std::coroutine_traits<talvo::Running<T...>, P...> {
  static_assert((talvo::detail::kLivesOn<P> && ...),
                "The parameters of a coroutine have to live as long as it: pass them as values");
  using promise_type =
      talvo::detail::Command<(size_t(talvo::detail::kIsObject<P>) + ... + 0), T...>;
};
template <class... T, class... P>
struct std::coroutine_traits<talvo::Promise<T...>, P...> {
  static_assert((talvo::detail::kLivesOn<P> && ...),
                "The parameters of a coroutine have to live as long as it: pass them as values");
  using promise_type =
      talvo::detail::Coroutine<(size_t(talvo::detail::kIsObject<P>) + ... + 0), T...>;
};
