#pragma once

// Assertions with a message, and calls whose failure is logged and stops nobody.

#include "core/Error.h"
#include "core/Format.h"

namespace talvo::LkLuaUtils {

namespace detail {

inline bool isTrue(const Value& value) noexcept { return value.isTrue(); }
template <class T>
bool isTrue(const T& value) noexcept {
  return static_cast<bool>(value);
}
[[noreturn]] void failLoudly(const std::string& message);
void logError(std::string_view name) noexcept;
void logMissing(std::string_view name) noexcept;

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

/// Runs the work. An error is logged with the name, unless it is the cancel error, and so is an
/// empty function; false then.
template <class F>
bool dpcall(std::string_view name, F&& work) noexcept {
  if constexpr (std::is_constructible_v<bool, F&>)
    if (!static_cast<bool>(work)) return detail::logMissing(name), false;
  try {
    work();
    return true;
  } catch (...) {
    detail::logError(name);
    return false;
  }
}

}  // namespace talvo::LkLuaUtils
