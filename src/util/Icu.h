#pragma once

// The only file that uses the ICU library. ICU's headers are included nowhere else.
//
// Texts are UTF-8; invalid bytes do no harm. The functions returned by `make...` are expensive to
// create and can only be used on the thread that created them, so store them in a module's state.

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

namespace talvo::Icu {

/// Removes the first character from a text, which must not be empty, and returns it. Returns a
/// negative number if the bytes aren't valid UTF-8; bytes that look like the beginning of one
/// character are removed together.
int32_t takeCharacter(std::string_view& text) noexcept;

/// Returns how many columns the character takes in a terminal: two for "北", none for a combining
/// accent.
int columnsOf(int32_t character) noexcept;

/// The result doesn't depend on the user's language, so text that was stored in lower case can
/// always be found again.
std::string lower(std::string_view text);
std::string upper(std::string_view text);
/// Returns the text without white space at both ends.
std::string_view trim(std::string_view text);

enum class NameOrder {
  /// If the letters are equal, lower case comes first and accented letters come last: n, N, Ñ, n1.
  standard,
  /// If the letters are equal, upper case comes first. Ñ is a letter of its own after N, unless the
  /// language has another order: N, n, n1, Ñ.
  plain
};
/// Compares two names in the order of a language. Returns -1, 0 or 1. Numbers inside names are
/// compared by their value, so "a2" comes before "a10".
using Comparison = std::function<int(std::string_view a, std::string_view b)>;
Comparison makeComparison(const std::string& localeId, NameOrder order);

/// How detailed a date or time is. For times, kLong and kFull are the same as kMedium, since the
/// time zone isn't known.
enum class DateStyle { kNone, kShort, kMedium, kLong, kFull };
/// Formats dates and times in the way that is usual in a language.
using DateFormat = std::function<std::string(std::chrono::local_seconds time)>;
DateFormat makeDateFormat(const std::string& localeId, DateStyle date, DateStyle time);

}  // namespace talvo::Icu
