#pragma once

// Texts with values in them, as messages, reports and logs have:
//
//   formatText("%s: %d photos in %.1f s", album, count, seconds)
//
// %s takes any value; %d, %f and %g take a number. The flags 0, - and blank, a width and a
// precision work as in C; %% is a percent sign. The process's locale plays no part.

#include <string>

#include "core/Value.h"

namespace talvo {

/// Raises an Error for a format that is ill-formed or doesn't fit the values. A missing value is
/// "nil".
std::string formatValues(std::string_view format, Args values);

template <class... T>
std::string formatText(std::string_view format, const T&... values) {
  return formatValues(format, Values{Value(values)...});
}

}  // namespace talvo
