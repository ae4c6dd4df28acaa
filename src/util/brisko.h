#pragma once

// Encodes values as compact bytes, for documents in a database. The format must never change, since
// stored documents depend on it.
//
// The bytes begin with "y" and the version, 1. Then comes the value. If there isn't exactly one,
// "p" and the number of values come before them. Each value begins with a byte that gives its type:
//
//   0 to 100       that number                    "i", "l"   a signed whole number of 2 or 4 bytes
//   156 to 255     -100 to -1                     "n"        any other number, a double
//   128 to 155     a text of 0 to 27 bytes        "s"        a text: its length, then its bytes
//   "f", "t", "z"  false, true, absent            "k"        a table: keys and values, then "x"
//
// Numbers are little-endian. Lengths and counts are encoded like numbers.

#include <string>

#include "core/Value.h"

namespace talvo::brisko {

/// How deep tables can be nested. Encoding and decoding raise an Error for deeper ones.
inline constexpr int kDeepest = 200;

/// Returns the values as bytes. Raises an Error for a function, an object, or a table that contains
/// itself.
std::string encode(Args values);
/// The same as `encode`, which always gives equal bytes for equal tables.
inline std::string encode_stable_output(Args values) { return encode(values); }

/// Returns the values that were encoded. Raises an Error if the bytes can't be the result of
/// `encode`.
Values decode(std::string_view bytes);

}  // namespace talvo::brisko
