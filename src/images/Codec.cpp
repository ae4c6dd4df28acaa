#include "images/Codec.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

void checkSize(Size size, std::string_view bytes) {
  // Even a picture of a clear sky takes a byte for every two hundred pixels.
  constexpr uint64_t kAlwaysFine = 64'000'000, kMost = 400'000'000, kForEachByte = 200;
  const uint64_t allowed = std::clamp(bytes.size() * kForEachByte, kAlwaysFine, kMost);
  if (size.width <= 0 || size.height <= 0) throw Error("The picture has no size");
  if (static_cast<uint64_t>(size.width) * static_cast<uint64_t>(size.height) > allowed)
    throw Error("The picture is too large: " + std::to_string(size.width) + " × " +
                std::to_string(size.height));
}

}  // namespace talvo
