#pragma once

// Writes and reads booleans, numbers and texts as literals. Archived tables, the configuration and
// the logs use this form:
//
//   true    42    0.1    -1 / 0    "a \"quoted\" text"
//
// In a text, \" \\ \r and \000 stand for a quote, a backslash, a carriage return and a zero byte; a
// backslash before a line feed stands for the line feed. All other bytes are themselves.
//
// Numbers are written with 14 significant digits and a decimal point, whatever the process's
// locale. "1 / 0" and "-1 / 0" stand for the infinities, "0 / 0" for NaN.

#include <string>
#include <string_view>

#include "core/Value.h"

namespace talvo::Literals {

/// Appends the literal for a value. Raises an Error if the value isn't a boolean, a number or a
/// text.
void append(std::string& out, const Value& scalar);
/// Appends a text in double quotes.
void appendQuoted(std::string& out, std::string_view text);
/// Appends a number as messages show it: like "%.14g", or "inf", "-inf" or "nan".
void appendNumber(std::string& out, double number);

/// Reads the literal at the beginning of `text`, and removes it from `text`. Raises an Error if
/// there is no literal; `text` is unchanged then.
Value read(std::string_view& text);
/// Removes blanks, tabs and line ends from the beginning of `text`.
void skipBlanks(std::string_view& text) noexcept;
/// Removes a name from the beginning of `text` and returns it. A name consists of letters, digits
/// and underscores, and doesn't begin with a digit. Returns an empty text if there is no name.
std::string_view readName(std::string_view& text) noexcept;

}  // namespace talvo::Literals
