#pragma once

// What a callback of a promise gives back, and how it is called; see LkPromises.h, which says when.
//
// A callback that returns one kind of thing just returns it. One that decides between an outcome, a
// promise and plain data returns a `Resolution`, or a `Resolved<Table>`, which says what data it
// may be:
//
//   album->mapDataP([](Table album) -> Resolved<std::string> {
//     if (album["title"].isAbsent()) return Outcome::error("It has no title.");
//     return album["title"].toText();
//   });

#include <functional>
#include <vector>

#include "core/Outcome.h"
#include "core/Takes.h"

namespace talvo {

class LkPromise;
namespace detail {
class CoroutinePromise;
}
template <class... T>
class Promise;
template <class... T>
class Running;
using AnyPromise = Promise<>;

/// How a promise is to end: with an outcome, as another promise will, or as its source did.
class Resolution {
 public:
  /// As the source did.
  Resolution() = default;
  Resolution(Outcome outcome) : outcome_(std::move(outcome)), kind_(Kind::outcome) {}
  Resolution(Ref<LkPromise> promise) : promise_(std::move(promise)), kind_(Kind::promise) {}

 private:
  friend class PromiseEngine;
  friend class detail::CoroutinePromise;
  /// Not yet: whoever gives this is asked again, with the outcome of another promise.
  static Resolution after(Ref<LkPromise> promise) {
    Resolution resolution(std::move(promise));
    resolution.kind_ = Kind::after;
    return resolution;
  }
  enum class Kind : uint8_t { same, outcome, promise, after };
  Outcome outcome_ = Outcome::canceled();
  Ref<LkPromise> promise_;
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

template <class F>
concept TakesOutcome = std::is_invocable_v<F&, const Outcome&>;

/// The promise of a callback that returns an R, and of `Kept` if that is nothing.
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
struct PromisedFor<Running<T...>, Kept...> {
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

enum class Reads : uint8_t { dataOnly, statusAndValues };

/// Calls a callback with an outcome. Values that it can't take raise an Error.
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

// The transforms behind the methods of a promise.

template <class F>
struct Mapping {
  F handler;
  Resolution operator()(const Outcome& outcome) {
    return resolveBy(handler, outcome, Reads::statusAndValues, "mapP");
  }
};

template <class F>
struct DataMapping {
  F handler;
  Resolution operator()(const Outcome& outcome) {
    if (!outcome.isData()) return {};
    return resolveBy(handler, outcome, Reads::dataOnly, "mapDataP");
  }
};

/// The values that a callback returned, promises among them; see `argTupleP`.
Resolution resolveTuple(Values values);
template <class F>
struct TupleMapping {
  F handler;
  Resolution operator()(const Outcome& outcome) {
    return outcome.isData() ? call(outcome.values()) : Resolution();
  }
  Resolution call(Args args) {
    using R = std::remove_cvref_t<ResultOf<F>>;
    if constexpr (std::is_void_v<R> || std::is_convertible_v<R, Resolution>) {
      return resolutionOf([&]() -> decltype(auto) { return callWith(handler, args); });
    } else {
      return resolveTuple(callForValues(handler, args));
    }
  }
};

struct Following {
  explicit Following(Ref<LkPromise> promise);
  Resolution operator()(const Outcome&) const { return promise; }
  Ref<LkPromise> promise;
};
struct DataFollowing : Following {
  using Following::Following;
  Resolution operator()(const Outcome& o) const { return o.isData() ? promise : Resolution(); }
};

struct Printing {
  std::string name;
  Resolution operator()(const Outcome& outcome) const;
};

/// For `usingDoP`: nothing returned means "done", and a promise is waited for.
template <class F>
struct UsingStep {
  F handler;
  Resolution operator()(const Outcome& outcome) {
    using R = ResultOf<F>;
    static_assert(std::is_void_v<R> || std::is_convertible_v<R, Ref<LkPromise>>,
                  "Release and process functions should return a promise or nothing.");
    if (!outcome.isData()) return {};
    Resolution resolution = resolveBy(handler, outcome, Reads::dataOnly, "usingDoP");
    if constexpr (std::is_void_v<R>) return Outcome::data(true);
    return resolution;
  }
};
void closeResource(const Value& resource);

}  // namespace detail

/// The promise of what a callback returns, and of `Kept` if that is nothing.
template <class F, class... Kept>
using PromisedBy =
    typename detail::PromisedFor<std::remove_cvref_t<typename detail::ResultFor<F>::Type>,
                                 Kept...>::Type;

/// Whether a callback takes any outcome of a promise that brings these data: as one Outcome, or as
/// its status and values, where an error's value is its message.
template <class F, class... T>
concept TakesOutcomeOf = detail::TakesOutcome<F> ||
    (Callback<F> &&
     (sizeof...(T) == 0 || (Takes<F, std::string, T...> && Takes<F, std::string, std::string>)));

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
  Handlers&& on(std::string_view status, Ref<LkPromise> promise) &&;

  Resolution operator()(const Outcome& outcome) const;

 private:
  std::vector<std::pair<std::string, std::function<Resolution(const Outcome&)>>> byStatus_;
};

}  // namespace talvo
