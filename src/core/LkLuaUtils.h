#pragma once

// Assertions with a message, calls that log their errors instead of raising them, and calls of
// methods by name.

#include "core/Call.h"
#include "core/Format.h"
#include "core/Outcome.h"

namespace talvo::LkLuaUtils {

namespace detail {

inline bool isTrue(const Value& value) noexcept { return value.isTrue(); }
template <class T>
bool isTrue(const T& value) noexcept {
  return static_cast<bool>(value);
}
[[noreturn]] void failLoudly(const std::string& message);
/// Logs the error that is being handled, and returns it as an outcome.
Outcome logError(std::string_view name) noexcept;
/// Logs that the function with this name is missing, and returns that as an outcome.
Outcome logMissing(std::string_view name) noexcept;

}  // namespace detail

/// Returns the value if it is neither absent nor false. Otherwise raises an Error with the message,
/// formatted by `formatText`.
template <class V, class... T>
V assertf(V value, std::string_view format, const T&... values) {
  if (detail::isTrue(value)) return value;
  throw Error(sizeof...(T) ? formatText(format, values...) : std::string(format));
}

/// Returns the value if it is neither absent nor false. Otherwise prints the message and a stack
/// trace to the console, and raises an Error with the message.
template <class V, class... T>
V assertft(V value, std::string_view format, const T&... values) {
  if (detail::isTrue(value)) return value;
  detail::failLoudly(sizeof...(T) ? formatText(format, values...) : std::string(format));
}

/// Calls the function and returns its results as a "data" outcome. If it raises an error, or is
/// empty, the error is logged with `name` and returned as an "error" outcome. A CancelError isn't
/// logged, and gives a canceled outcome.
template <Callback F, class... T>
Outcome dpcall(std::string_view name, F function, const T&... values) noexcept {
  if constexpr (std::is_constructible_v<bool, F&>)
    if (!static_cast<bool>(function)) return detail::logMissing(name);
  try {
    return Outcome("data", callForValues(function, Values{Value(values)...}));
  } catch (...) {
    return detail::logError(name);
  }
}

/// Calls the function that `object` holds under `name`, with the object itself as the first
/// argument. Raises an Error if there is no such function.
template <class... T>
Values send(const Table& object, std::string_view name, const T&... values) {
  return object[name].function()(object, values...);
}
/// Calls the function that `object` holds under `name`, with the object itself as the first
/// argument. If it fails, the error is logged and returned as an outcome, as `dpcall` does. Changes
/// that the function made before it failed aren't undone.
template <class... T>
Outcome psend(const Table& object, std::string_view name, const T&... values) noexcept {
  return dpcall(name, [&] { return send(object, name, values...); });
}

}  // namespace talvo::LkLuaUtils
