#pragma once

// Assertions with a message, calls whose failure is logged and stops nobody, and methods by name.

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
/// These give what is logged.
Outcome logError(std::string_view name) noexcept;
Outcome logMissing(std::string_view name) noexcept;

}  // namespace detail

/// Gives the value back, if there is one and it isn't false. Else raises an Error with the message,
/// which is filled in as by `formatText`.
template <class V, class... T>
V assertf(V value, std::string_view format, const T&... values) {
  if (detail::isTrue(value)) return value;
  throw Error(sizeof...(T) ? formatText(format, values...) : std::string(format));
}

/// As `assertf`; before it raises the Error, it tells the console the message and who called.
template <class V, class... T>
V assertft(V value, std::string_view format, const T&... values) {
  if (detail::isTrue(value)) return value;
  detail::failLoudly(sizeof...(T) ? formatText(format, values...) : std::string(format));
}

/// Calls the function, and gives its results as data. An error is the outcome, and is logged with
/// the name, as is an empty function; but the cancel error only cancels.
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

/// Calls the function that an object, such as one of a script, has under the name. The object comes
/// before the values.
template <class... T>
Values send(const Table& object, std::string_view name, const T&... values) {
  return object[name].function()(object, values...);
}
/// The same through `dpcall`. What the method changed before it failed stays.
template <class... T>
Outcome psend(const Table& object, std::string_view name, const T&... values) noexcept {
  return dpcall(name, [&] { return send(object, name, values...); });
}

}  // namespace talvo::LkLuaUtils
