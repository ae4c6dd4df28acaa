#pragma once

// Pictures for a terminal: each letter is "▀", whose colour is one pixel and whose background the
// one below it.

#include <cstdint>
#include <string>
#include <vector>

#include "core/PlainValues.h"

namespace talvo {

/// What a terminal can show.
enum class Colours : uint8_t {
  none,
  few,  ///< the 216 that nearly all terminals have
  all,
};

/// No wider than so many columns, or than the picture; nothing without colours.
std::vector<std::string> drawPicture(const LkImage& picture, size_t columns, Colours colours);

}  // namespace talvo
