#pragma once

// Formats values into text, for messages, reports and logs:
//
//   formatText("%s: %d photos in %.1f s", album, count, seconds)
//
// %s accepts any value; %d, %f and %g need a number. %d leaves out the fraction. The flags "0", "-"
// and " ", the width and the precision work as in C, and %% prints a percent sign. The process's
// locale has no effect.

#include <string>

#include "core/Value.h"

namespace talvo {

/// Returns the format with the values filled in. %s prints "nil" for a missing value; surplus
/// values are ignored. Raises an Error if the format is malformed or needs another kind of value.
std::string formatValues(std::string_view format, Args values);

/// Returns the format with the values filled in. Raises an Error if the format is malformed or
/// needs another kind of value.
template <class... T>
std::string formatText(std::string_view format, const T&... values) {
  return formatValues(format, Values{Value(values)...});
}

}  // namespace talvo
