#pragma once

// Draws pictures in a terminal. Each character is "▀": its colour shows one pixel, and its
// background the pixel below.

#include <cstdint>
#include <string>
#include <vector>

#include "core/PlainValues.h"

namespace talvo {

/// The colours that a terminal can show.
enum class Colours : uint8_t {
  none,
  few,  ///< the 216 that nearly all terminals have
  all,
};

/// Returns the lines that show the picture, at most `columns` wide and never enlarged. Returns none
/// if the terminal has no colours.
std::vector<std::string> drawPicture(const LkImage& picture, size_t columns, Colours colours);

}  // namespace talvo
