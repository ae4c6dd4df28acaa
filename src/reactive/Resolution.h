#pragma once

// What a promise's callback returns, and how it is called. LkPromises.h explains when that happens.
//
// A callback that always returns the same kind of result needs no special type. A callback that
// sometimes returns an outcome, sometimes a promise and sometimes plain data returns a
// `Resolution`, or a `Resolved<Table>`, which also names the type of the data:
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

/// Says how a promise ends: with an outcome, with the same outcome as another promise, or with the
/// same outcome as its source, which is the promise that it was derived from.
class Resolution {
 public:
  /// Ends the promise with the same outcome as its source. Cancels a promise without a source.
  Resolution() = default;
  Resolution(Outcome outcome) : outcome_(std::move(outcome)), kind_(Kind::outcome) {}
  Resolution(Ref<LkPromise> promise) : promise_(std::move(promise)), kind_(Kind::promise) {}

 private:
  friend class PromiseEngine;
  friend class detail::CoroutinePromise;
  /// The promise doesn't end yet: its transform is called again with the outcome of `promise`.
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

/// A resolution whose data has these types. It can also be an error or any other outcome.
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

/// The type of promise that a callback's result R leads to. If the callback returns nothing, `Kept`
/// are the types of the data that is passed on.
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

/// Calls a function and converts its result to a resolution.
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

/// Calls a callback with an outcome. Raises an Error if the values don't fit its parameters.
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

// The transforms that implement the functions of a promise.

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

/// Converts the values that a callback returned, which may include promises; see
/// LkPromises::argTupleP.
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

/// For `usingDoP`: if the handler returns nothing, the step is done; if it returns a promise, that
/// is waited for.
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

/// The type of promise that a callback leads to. If the callback returns nothing, `Kept` are the
/// types of the data that is passed on.
template <class F, class... Kept>
using PromisedBy =
    typename detail::PromisedFor<std::remove_cvref_t<typename detail::ResultFor<F>::Type>,
                                 Kept...>::Type;

/// Whether a callback accepts every outcome of a promise with these data types. It takes one
/// Outcome, or the status and the values; the value of an error is its message.
template <class F, class... T>
concept TakesOutcomeOf = detail::TakesOutcome<F> ||
    (Callback<F> &&
     (sizeof...(T) == 0 || (Takes<F, std::string, T...> && Takes<F, std::string, std::string>)));

/// Callbacks for individual statuses, to be given to `mapP`, `observeP` or `whenResolvedDo`. The
/// status of a cancel is "canceled", but `mapP` passes a cancel on without a call. Instead of a
/// callback, a status can also have a promise whose outcome is passed on. An outcome whose status
/// has no handler is passed on unchanged.
///
///   promise->mapP(Handlers().on("error", [](std::string_view message) { return fallback; }));
class Handlers {
 public:
  /// Adds a callback for one status. It gets the values without the status.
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
