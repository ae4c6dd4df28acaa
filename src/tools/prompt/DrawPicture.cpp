#include "tools/prompt/DrawPicture.h"

#include <algorithm>
#include <array>

namespace talvo {

namespace {

// In pixels. A character shows two pixels of the height, so a usual terminal of 24 lines has room
// for the text before the picture.
constexpr size_t kHighest = 36;

using Colour = std::array<uint32_t, 3>;  // red, green, blue

/// Returns the colour of a pixel after scaling the picture to this width and height.
Colour colourAt(const LkImage& picture, size_t x, size_t y, size_t width, size_t height) {
  const auto* pixels = reinterpret_cast<const uint8_t*>(picture.pixels().view().data());
  const size_t left = x * picture.width / width, top = y * picture.height / height;
  const size_t right = std::max(left + 1, (x + 1) * picture.width / width);
  const size_t bottom = std::max(top + 1, (y + 1) * picture.height / height);
  std::array<uint64_t, 3> sum{};
  for (size_t row = top; row < bottom; row++)
    for (size_t column = left; column < right; column++)
      for (size_t i = 0; i < 3; i++) sum[i] += pixels[4 * (row * picture.width + column) + i];
  const size_t count = (right - left) * (bottom - top);
  return {static_cast<uint32_t>(sum[0] / count), static_cast<uint32_t>(sum[1] / count),
          static_cast<uint32_t>(sum[2] / count)};
}

/// Returns the terminal's code for a colour. `place` is 38 for the character, and 48 for its
/// background.
std::string codeOf(const Colour& colour, int place, Colours colours) {
  std::string code = "\x1b[" + std::to_string(place);
  if (colours == Colours::all) {
    code += ";2";
    for (uint32_t part : colour) code += ";" + std::to_string(part);
  } else {
    // The 216 colours have 6 steps each of red, green and blue: 0, 95, 135, and so on by 40.
    uint32_t number = 16;
    for (size_t i = 0; i < 3; i++) {
      uint32_t step = colour[i] < 48 ? 0 : colour[i] < 115 ? 1 : (colour[i] - 35) / 40;
      number += step * std::array{36u, 6u, 1u}[i];
    }
    code += ";5;" + std::to_string(number);
  }
  return code + "m";
}

}  // namespace

std::vector<std::string> drawPicture(const LkImage& picture, size_t columns, Colours colours) {
  if (colours == Colours::none || picture.pixels().view().empty()) return {};
  const size_t highest = std::min(kHighest, size_t{picture.height});
  const size_t width =
      std::min(columns, std::max(size_t{1}, highest * picture.width / picture.height));
  const size_t height = std::max(size_t{1}, width * picture.height / picture.width);
  std::vector<std::string> lines;
  for (size_t y = 0; y < height; y += 2) {
    std::string& line = lines.emplace_back();
    for (size_t x = 0; x < width; x++) {
      line += codeOf(colourAt(picture, x, y, width, height), 38, colours);
      if (y + 1 < height) line += codeOf(colourAt(picture, x, y + 1, width, height), 48, colours);
      line += "▀";
    }
    line += "\x1b[0m";
  }
  return lines;
}

}  // namespace talvo
