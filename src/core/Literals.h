#pragma once

// Booleans, numbers and texts in their written form. Archived tables, the configuration and the
// logs share it:
//
//   true    42    0.1    -1 / 0    "a \"quoted\" text"
//
// A number has 14 significant digits and a point, whatever the process's locale; "1 / 0" and
// "-1 / 0" stand for the infinities, "0 / 0" for what is not a number.

#include <string>
#include <string_view>

#include "core/Value.h"

namespace talvo::Literals {

/// Raises an Error for a value that is no boolean, number or text.
void append(std::string& out, const Value& scalar);
/// In double quotes; a quote, a backslash, a line feed, a carriage return and a zero byte are
/// escaped, all other bytes stay.
void appendQuoted(std::string& out, std::string_view text);
/// As with "%.14g"; "inf", "-inf" and "nan", as messages show them.
void appendNumber(std::string& out, double number);

/// Reads the literal that `text` begins with, and takes it off. Raises an Error, and leaves `text`
/// alone, when there is none.
Value read(std::string_view& text);
/// Takes off blanks, tabs and line ends.
void skipBlanks(std::string_view& text) noexcept;
/// Takes off a name, which is letters, digits and underscores that don't begin with a digit; gives
/// an empty one when there is none.
std::string_view readName(std::string_view& text) noexcept;

}  // namespace talvo::Literals
