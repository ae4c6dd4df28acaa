/*
 * Holds the limits that keep a file from claiming far more pixels than its length makes plausible,
 * and the step that makes decoded pixels opaque. `checkSize` has to come before `checkMemory`,
 * which converts the sides to unsigned numbers and so relies on them being positive.
 */
#include "images/Codec.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

void checkSize(Size size, std::string_view bytes) {
  // Even an almost black picture takes a byte for every hundred pixels.
  constexpr uint64_t kAlwaysFine = 50'000'000, kMost = 400'000'000, kForEachByte = 100;
  // A file of 1,000,000 bytes may have 100,000,000 pixels. Up to 500,000 bytes the lower bound
  // applies, from 4,000,000 the upper one.
  const uint64_t allowed = std::clamp(bytes.size() * kForEachByte, kAlwaysFine, kMost);
  if (size.width <= 0 || size.height <= 0) throw Error("The picture has no size");
  if (static_cast<uint64_t>(size.width) * static_cast<uint64_t>(size.height) > allowed)
    throw Error("The picture is too large: " + std::to_string(size.width) + " × " +
                std::to_string(size.height));
}

size_t mostMemoryFor(std::string_view bytes) {
  constexpr size_t kAlwaysFine = 512 << 20, kForEachByte = 64;
  return std::max(kAlwaysFine, bytes.size() * kForEachByte);
}

void checkMemory(Size size, std::string_view bytes) {
  if (size_t{4} * static_cast<size_t>(size.width) * static_cast<size_t>(size.height) >
      mostMemoryFor(bytes))
    throw Error("The picture would take too much memory");
}

void blendWithWhite(uint8_t* pixel, const uint8_t* end) {
  for (; pixel < end; pixel += 4) {
    const int opacity = pixel[3];
    if (opacity == 255) continue;
    // Black with an opacity of 128 becomes 255 - 255 * 128 / 255 = 127.
    for (int i = 0; i < 3; i++)
      pixel[i] = static_cast<uint8_t>(255 - (255 - pixel[i]) * opacity / 255);
    pixel[3] = 255;
  }
}

}  // namespace talvo
