#pragma once

// Typed callbacks over values. A function that takes a callback accepts any callable with typed
// parameters, and reads the arguments from values:
//
//   promise->mapDataP([](std::string_view title, Table album) { ... });
//
// A parameter of type Value accepts any value, also an absent or unknown one. std::optional<T> also
// accepts an absent value. A last parameter of type Args receives all remaining values. Values
// beyond the last parameter are ignored. To support another type, specialise `Parameter` for it.

#include <array>
#include <limits>
#include <optional>
#include <tuple>

#include "core/Error.h"
#include "core/Table.h"

namespace talvo {

/// How a callback's parameter of type T is read from a value.
template <class T>
struct Parameter;

template <>
struct Parameter<Value> {
  static constexpr std::string_view name = "value";
  static bool fits(const Value&) { return true; }
  static const Value& read(const Value& value) { return value; }
};
template <>
struct Parameter<bool> {
  static constexpr std::string_view name = "boolean";
  static bool fits(const Value& value) { return value.isBoolean(); }
  static bool read(const Value& value) { return value.boolean(); }
};
template <class T>
requires(std::is_arithmetic_v<T> && !std::same_as<T, bool>) struct Parameter<T> {
  static constexpr std::string_view name = std::is_integral_v<T> ? "whole number" : "number";
  static bool fits(const Value& value) {
    if (!value.isNumber()) return false;
    if constexpr (std::is_floating_point_v<T>) {
      return true;
    } else {
      // Both bounds are powers of two (or zero), so they are exact as doubles.
      constexpr double kEnd = static_cast<double>(std::numeric_limits<T>::max() / 2 + 1) * 2;
      constexpr double kFirst = static_cast<double>(std::numeric_limits<T>::min());
      double number = value.number();
      return number >= kFirst && number < kEnd &&
             static_cast<double>(static_cast<T>(number)) == number;
    }
  }
  static T read(const Value& value) { return static_cast<T>(value.number()); }
};
template <>
struct Parameter<std::string_view> {
  static constexpr std::string_view name = "string";
  static bool fits(const Value& value) { return value.isText(); }
  static std::string_view read(const Value& value) { return value.text(); }
};
template <>
struct Parameter<std::string> {
  static constexpr std::string_view name = "string";
  static bool fits(const Value& value) { return value.isText(); }
  static std::string read(const Value& value) { return std::string(value.text()); }
};
template <>
struct Parameter<Table> {
  static constexpr std::string_view name = "table";
  static bool fits(const Value& value) { return value.isTable(); }
  static Table read(const Value& value) { return value.table(); }
};
template <class T>
struct Parameter<Ref<T>> {
  static constexpr std::string_view name = "object";
  static bool fits(const Value& value) { return value.as<T>() != nullptr; }
  static Ref<T> read(const Value& value) { return Ref<T>(value.as<T>()); }
};
template <class T>
struct Parameter<std::optional<T>> {
  static constexpr std::string_view name = Parameter<T>::name;
  static bool fits(const Value& value) { return value.isAbsent() || Parameter<T>::fits(value); }
  static std::optional<T> read(const Value& value) {
    if (value.isAbsent()) return std::nullopt;
    return Parameter<T>::read(value);
  }
};

namespace detail {

template <class F>
struct Signature {};
template <class F>
requires requires { &F::operator(); }
struct Signature<F> : Signature<decltype(&F::operator())> {};
template <class R, class... P>
struct Signature<R (*)(P...)> {
  using Result = R;
  using Parameters = std::tuple<std::remove_cvref_t<P>...>;
};
template <class R, class... P>
struct Signature<R (*)(P...) noexcept> : Signature<R (*)(P...)> {};
template <class R, class C, class... P>
struct Signature<R (C::*)(P...)> : Signature<R (*)(P...)> {};
template <class R, class C, class... P>
struct Signature<R (C::*)(P...) const> : Signature<R (*)(P...)> {};
template <class R, class C, class... P>
struct Signature<R (C::*)(P...) noexcept> : Signature<R (*)(P...)> {};
template <class R, class C, class... P>
struct Signature<R (C::*)(P...) const noexcept> : Signature<R (*)(P...)> {};

template <class P, size_t I>
bool fitsAt(Args args) {
  if constexpr (std::same_as<P, Args>) {
    return true;
  } else {
    return Parameter<P>::fits(args[I]);
  }
}
template <class P, size_t I>
decltype(auto) readAt(Args args) {
  if constexpr (std::same_as<P, Args>) {
    return args.from(I);
  } else {
    return Parameter<P>::read(args[I]);
  }
}

}  // namespace detail

template <class F>
using ResultOf = typename detail::Signature<std::remove_cvref_t<F>>::Result;
template <class F>
using ParametersOf = typename detail::Signature<std::remove_cvref_t<F>>::Parameters;

/// A type that a callback's parameter can have: Args, or one that `Parameter` can read.
template <class P>
concept ReadableFromAValue = std::same_as<P, Args> || requires(const Value& value) {
  Parameter<P>::read(value);
};
namespace detail {
template <class T>
inline constexpr bool kAreReadable = false;
template <ReadableFromAValue... P>
inline constexpr bool kAreReadable<std::tuple<P...>> = true;
}
/// A callable whose parameters can be read from values.
template <class F>
concept Callback = requires {
  typename ParametersOf<F>;
} && detail::kAreReadable<ParametersOf<F>>;

/// Returns whether the callable's parameters can be read from these values.
template <Callback F>
bool fits(Args args) {
  return [&]<class... P, size_t... I>(std::type_identity<std::tuple<P...>>,
                                      std::index_sequence<I...>) {
    return (detail::fitsAt<P, I>(args) && ...);
  }(std::type_identity<ParametersOf<F>>(),
         std::make_index_sequence<std::tuple_size_v<ParametersOf<F>>>());
}

namespace detail {

struct ParameterCheck {
  std::string_view name;
  bool (*fits)(const Value&);
};
template <class P>
constexpr ParameterCheck checkOf() {
  if constexpr (std::same_as<P, Args>) {
    return {"values", [](const Value&) { return true; }};
  } else {
    return {Parameter<P>::name, &Parameter<P>::fits};
  }
}
std::string describeMisfit(const ParameterCheck* checks, size_t count, Args args);

}  // namespace detail

/// Returns an error message about the first value that doesn't fit its parameter. Only call this
/// after `fits` has returned false.
template <Callback F>
std::string misfitOf(Args args) {
  return [&]<class... P>(std::type_identity<std::tuple<P...>>) {
    std::array<detail::ParameterCheck, sizeof...(P)> checks{detail::checkOf<P>()...};
    return detail::describeMisfit(checks.data(), checks.size(), args);
  }(std::type_identity<ParametersOf<F>>());
}

/// Calls the function with these values. The caller has checked with `fits` that they fit.
template <Callback F>
ResultOf<F> callFitting(F& callable, Args args) {
  return
      [&]<class... P, size_t... I>(std::type_identity<std::tuple<P...>>, std::index_sequence<I...>)
          -> ResultOf<F> { return callable(detail::readAt<P, I>(args)...); }(
              std::type_identity<ParametersOf<F>>(),
              std::make_index_sequence<std::tuple_size_v<ParametersOf<F>>>());
}

/// Calls the function with these values. Raises an Error if they don't fit its parameters.
template <Callback F>
ResultOf<F> callWith(F& callable, Args args) {
  if (!fits<F>(args)) throw Error(misfitOf<F>(args));
  return callFitting(callable, args);
}

/// Calls the function like `callWith`, and returns its result as a list of values: none for void,
/// all for Values, otherwise one.
template <class F>
Values callForValues(F& callable, Args args) {
  using R = std::remove_cvref_t<ResultOf<F>>;
  if constexpr (std::is_void_v<R>) {
    callWith(callable, args);
    return {};
  } else if constexpr (std::same_as<R, Values>) {
    return callWith(callable, args);
  } else {
    return Values{Value(callWith(callable, args))};
  }
}

/// Base of what a `Function` refers to: a callable with typed parameters, stored as a value.
class FunctionBody : public Object {
 public:
  std::string_view className() const noexcept override { return "function"; }
  virtual Values call(Args args) = 0;
};

/// A function as a value. Copies refer to the same function, and compare equal.
class Function {
 public:
  template <Callback F>
  requires(!std::same_as<std::remove_cvref_t<F>, Function>) Function(F callable)
      : body_(make<Body<F>>(std::move(callable))) {}
  explicit Function(Ref<FunctionBody> body) noexcept : body_(std::move(body)) {}

  Values operator()(Args args) const {
    Ref<FunctionBody> running = body_;  // the call may drop the last handle
    return running->call(args);
  }
  template <class... T>
  Values operator()(const T&... values) const {
    return (*this)(Args(Values{Value(values)...}));
  }
  bool operator==(const Function& other) const noexcept { return body_ == other.body_; }
  /// The function's identity: equal for copies of the same function only.
  FunctionBody* body() const noexcept { return body_.get(); }

 private:
  friend class Value;
  template <class F>
  struct Body final : FunctionBody {
    explicit Body(F callable) : callable(std::move(callable)) {}
    Values call(Args args) override { return callForValues(callable, args); }
    F callable;
  };
  Ref<FunctionBody> body_;
};

template <>
struct Parameter<Function> {
  static constexpr std::string_view name = "function";
  static bool fits(const Value& value) { return value.isFunction(); }
  static Function read(const Value& value) { return value.function(); }
};

inline Value::Value(const Function& function) noexcept
    : Value(Kind::function, function.body_.get()) {}
inline Function Value::function() const {
  expect(Kind::function);
  return Function(Ref<FunctionBody>(static_cast<FunctionBody*>(objectUnchecked())));
}

}  // namespace talvo
