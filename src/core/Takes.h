#pragma once

// Checks at compile time whether a callback accepts values of given types:
//
//   static_assert(Takes<decltype([](std::string_view title) {}), std::string>);
//
// A parameter accepts the types that it can be read from (see Call.h). A parameter of type `Value`
// accepts everything, and `Value` as the type of a value means that it may be anything. Values
// beyond the last parameter are ignored, as in a call.
//
// These rules also apply to conversions between promise types, such as Promise<Table> to
// Promise<void>. There, void accepts any value and ignores it.

#include "core/Call.h"

namespace talvo {

namespace detail {

template <class T>
struct DeclaredAs {
  using Type = T;
};
template <>
struct DeclaredAs<std::string_view> {
  using Type = std::string;
};
template <>
struct DeclaredAs<const char*> {
  using Type = std::string;
};
template <class T>
struct DeclaredAs<std::optional<T>> {
  using Type = std::optional<typename DeclaredAs<T>::Type>;
};

template <class P, class T>
constexpr bool takesNumber() {
  if (std::same_as<P, bool> || std::same_as<T, bool>) return std::same_as<P, T>;
  if (!std::is_arithmetic_v<P> || !std::is_arithmetic_v<T>) return false;
  return std::is_floating_point_v<P> || std::is_integral_v<T>;
}
/// Whether a parameter of type P accepts an absent value.
template <class P>
inline constexpr bool kTakesAbsent =
    std::same_as<P, Value> || std::same_as<P, Args> || std::is_void_v<P>;
template <class P>
inline constexpr bool kTakesAbsent<std::optional<P>> = true;

/// Whether a parameter of type P accepts a value of type T.
template <class P, class T>
inline constexpr bool kTakes = kTakesAbsent<P> || std::same_as<T, Value> ||
                               (std::is_arithmetic_v<P> || std::is_arithmetic_v<T>
                                    ? takesNumber<P, T>()
                                    : std::convertible_to<T, P>);
template <class P, class T>
inline constexpr bool kTakes<std::optional<P>, T> = kTakes<P, T>;
template <class P, class T>
inline constexpr bool kTakes<std::optional<P>, std::optional<T>> = kTakes<P, T>;

/// Whether the parameter at index I accepts the value that it gets.
template <class P, size_t I, class... T>
constexpr bool takesAt() {
  if constexpr (I < sizeof...(T)) return kTakes<P, std::tuple_element_t<I, std::tuple<T...>>>;
  return kTakesAbsent<P>;
}
template <class... T, class... P, size_t... I>
constexpr bool takesAll(std::type_identity<std::tuple<P...>>, std::index_sequence<I...>) {
  return (takesAt<P, I, T...>() && ...);
}
template <class Parameters, class... T>
inline constexpr bool kTakesAll =
    sizeof...(T) == 0 || detail::takesAll<T...>(
                             std::type_identity<Parameters>(),
                             std::make_index_sequence<std::tuple_size_v<Parameters>>());

}  // namespace detail

/// The type in which a result of type R is stored. For example, std::string for a text literal or a
/// std::string_view.
template <class R>
using Declared = typename detail::DeclaredAs<std::remove_cvref_t<R>>::Type;

/// Whether a callable accepts values of these types. If no types are given, nothing is known of the
/// values, and every callback is accepted.
template <class F, class... T>
concept Takes = Callback<F> && detail::kTakesAll<ParametersOf<F>, T...>;

}  // namespace talvo
