#pragma once

// Values as a compact string of bytes, for the documents that a database stores. Stored documents
// rely on the format: it never changes.
//
// A string begins with "y" and the version, 1. Then comes one value; or, for none or several, "p",
// their count and the values. Each value begins with a byte that says what it is:
//
//   0 to 100       that number                    "i", "l"   a whole number of 2 or 4 bytes
//   156 to 255     -100 to -1                     "n"        any other number, a double
//   128 to 155     a text of 0 to 27 bytes        "s"        a text: its length, then its bytes
//   "f", "t", "z"  false, true, absent            "k"        a table: keys and values, then "x"
//
// Numbers are little-endian. Lengths and counts are written as numbers are.

#include <string>

#include "core/Value.h"

namespace talvo::brisko {

/// Tables may be nested so deep; both directions refuse more.
inline constexpr int kDeepest = 200;

/// Raises an Error for a function, an object, or a table that holds itself.
std::string encode(Args values);
/// The same: equal tables always give equal bytes.
inline std::string encode_stable_output(Args values) { return encode(values); }

/// The values that were encoded. Raises an Error for anything that `encode` doesn't write.
Values decode(std::string_view bytes);

}  // namespace talvo::brisko
