#pragma once

// Everything that is asked of the ICU library; its headers stay behind this one.
//
// Texts are UTF-8; other bytes do no harm. What the `make...` functions give is costly to make and
// belongs to one thread, so modules keep it there.

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

namespace talvo::Icu {

/// Takes the next character off a text. Negative for bytes that are no UTF-8: those that began as
/// one character are taken together.
int32_t takeCharacter(std::string_view& text) noexcept;

/// How many columns of a terminal it takes: two for "北", none for an accent that stands alone.
int columnsOf(int32_t character) noexcept;

/// The same whatever the user's language: what was stored in lower case is found everywhere.
std::string lower(std::string_view text);
std::string upper(std::string_view text);
/// Without the white space at both ends.
std::string_view trim(std::string_view text);

enum class NameOrder {
  /// At equal letters, lower case comes first and accented letters last: n, N, Ñ, n1.
  standard,
  /// At equal letters, upper case comes first; and Ñ is a letter after N, unless the language has
  /// an order of its own: N, n, n1, Ñ.
  plain
};
/// Compares names as a language orders them, and gives -1, 0 or 1. Runs of digits compare by value.
using Comparison = std::function<int(std::string_view a, std::string_view b)>;
Comparison makeComparison(const std::string& localeId, NameOrder order);

/// How much a date or a time says. A time says no more than with kMedium, since its zone is
/// unknown.
enum class DateStyle { kNone, kShort, kMedium, kLong, kFull };
/// Writes dates and times as the users of a language do.
using DateFormat = std::function<std::string(std::chrono::local_seconds time)>;
DateFormat makeDateFormat(const std::string& localeId, DateStyle date, DateStyle time);

}  // namespace talvo::Icu
