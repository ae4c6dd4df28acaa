#include "images/Codec.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

void checkSize(Size size, std::string_view bytes) {
  // Even a picture of the night takes a byte for every hundred pixels.
  constexpr uint64_t kAlwaysFine = 50'000'000, kMost = 400'000'000, kForEachByte = 100;
  const uint64_t allowed = std::clamp(bytes.size() * kForEachByte, kAlwaysFine, kMost);
  if (size.width <= 0 || size.height <= 0) throw Error("The picture has no size");
  if (static_cast<uint64_t>(size.width) * static_cast<uint64_t>(size.height) > allowed)
    throw Error("The picture is too large: " + std::to_string(size.width) + " × " +
                std::to_string(size.height));
}

}  // namespace talvo
