#include "images/Bitmap.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace talvo {

Size Size::scaledBy(double scale) const noexcept {
  auto scaled = [scale](int side) {
    return std::max(1, static_cast<int>(std::lround(side * scale)));
  };
  return {scaled(width), scaled(height)};
}

Bitmap::Bitmap(Size size)
    : size_(size),
      bytes_(std::make_unique_for_overwrite<uint8_t[]>(size_t{4} * static_cast<size_t>(size.width) *
                                                       static_cast<size_t>(size.height))) {}

Bitmap Bitmap::scaledTo(Size size) && {
  if (size.width >= size_.width && size.height >= size_.height) return std::move(*this);
  return shrunk(size);
}

Bitmap Bitmap::scaledTo(Size size) const& {
  if (size.width >= size_.width && size.height >= size_.height) return cropped(0, 0, size_);
  return shrunk(size);
}

namespace {

// Vector types for the four bytes of a pixel, and for sums of such bytes.
using Bytes4 = uint8_t __attribute__((vector_size(4)));
using Sums4 = uint16_t __attribute__((vector_size(8)));
using Pixel = uint32_t __attribute__((vector_size(16)));

/// An old pixel that a new one covers along one side, and its weight in 256ths.
struct Share {
  int position;
  uint16_t weight;
};

/// Calls `call` with the position and weight of each old pixel that the new one at `index` covers,
/// at least in part. The weights add up to 256.
template <class F>
void forEachCovered(int index, double step, F call) {
  const double from = index * step, to = from + step;
  int counted = 0;
  for (int position = static_cast<int>(from); counted < 256; position++) {
    const int upToHere =
        static_cast<int>(std::lround((std::min(to, position + 1.0) - from) / step * 256));
    if (upToHere > counted) call(position, static_cast<uint16_t>(upToHere - counted));
    counted = upToHere;
  }
}

void addWeighted(uint16_t* sums, const uint8_t* bytes, size_t count, uint16_t weight) {
  // Sixteen bytes at a time.
  using Bytes = uint8_t __attribute__((vector_size(16)));
  using Sums = uint16_t __attribute__((vector_size(32)));
  size_t i = 0;
  for (; i + sizeof(Bytes) <= count; i += sizeof(Bytes)) {
    Bytes part;
    Sums sum;
    std::memcpy(&part, bytes + i, sizeof part);
    std::memcpy(&sum, sums + i, sizeof sum);
    sum += __builtin_convertvector(part, Sums) * weight;
    std::memcpy(sums + i, &sum, sizeof sum);
  }
  for (; i < count; i++) sums[i] = static_cast<uint16_t>(sums[i] + bytes[i] * weight);
}

}  // namespace

Bitmap Bitmap::shrunk(Size size) const {
  size = {std::min(size.width, size_.width), std::min(size.height, size_.height)};
  Bitmap result(size);
  const double stepX = static_cast<double>(size_.width) / size.width;
  const double stepY = static_cast<double>(size_.height) / size.height;
  std::vector<Share> shares;  // of the pixels in a row
  for (int x = 0; x < size.width; x++)
    forEachCovered(x, stepX, [&](int position, uint16_t weight) {
      shares.push_back({position, weight});
    });
  std::vector<uint16_t> sums(static_cast<size_t>(rowBytes()));
  for (int y = 0; y < size.height; y++) {
    std::ranges::fill(sums, uint16_t{0});
    forEachCovered(y, stepY, [&](int position, uint16_t weight) {
      addWeighted(sums.data(), row(position), sums.size(), weight);
    });
    uint8_t* target = result.row(y);
    for (const Share* share = shares.data(); target < result.row(y + 1); target += 4) {
      Pixel total{};
      for (int counted = 0; counted < 256; counted += share++->weight) {
        Sums4 sum;
        std::memcpy(&sum, sums.data() + ptrdiff_t{4} * share->position, sizeof sum);
        total += __builtin_convertvector(sum, Pixel) * share->weight;
      }
      const auto pixel = __builtin_convertvector((total + 0x8000) >> 16, Bytes4);
      std::memcpy(target, &pixel, sizeof pixel);
    }
  }
  return result;
}

Bitmap Bitmap::turned(int orientation) && {
  if (orientation < 2 || orientation > 8) return std::move(*this);
  const auto [w, h] = std::pair<ptrdiff_t, ptrdiff_t>(size_.width, size_.height);
  // Where the upright picture's first pixel is in this bitmap, and the steps from there to the next
  // pixel on the right and to the one below.
  struct Traversal {
    ptrdiff_t begin, right, down;
  };
  const Traversal traversals[] = {{w - 1, -1, w}, {w * h - 1, -1, -w},  {(h - 1) * w, 1, -w},
                                  {0, w, 1},      {(h - 1) * w, -w, 1}, {w * h - 1, -w, -1},
                                  {w - 1, w, -1}};
  const Traversal traversal = traversals[orientation - 2];
  Bitmap upright(size_.turned(orientation));
  // Block by block, since a column of a large picture doesn't fit into the processor's cache.
  constexpr int kBlock = 32;
  for (int top = 0; top < upright.size_.height; top += kBlock)
    for (int left = 0; left < upright.size_.width; left += kBlock)
      for (int y = top; y < std::min(top + kBlock, upright.size_.height); y++) {
        const uint8_t* source =
            bytes_.get() + 4 * (traversal.begin + left * traversal.right + y * traversal.down);
        uint8_t* target = upright.row(y) + ptrdiff_t{4} * left;
        for (int x = left; x < std::min(left + kBlock, upright.size_.width); x++) {
          std::memcpy(target, source, 4);
          target += 4;
          source += 4 * traversal.right;
        }
      }
  return upright;
}

Bitmap Bitmap::cropped(int left, int top, Size size) const {
  Bitmap result(size);
  for (int y = 0; y < size.height; y++)
    std::memcpy(result.row(y), row(top + y) + ptrdiff_t{4} * left,
                static_cast<size_t>(result.rowBytes()));
  return result;
}

SharedBytes Bitmap::share() && {
  std::string_view view(reinterpret_cast<const char*>(bytes_.get()),
                        static_cast<size_t>(rowBytes() * size_.height));
  return {view, std::shared_ptr<uint8_t[]>(std::move(bytes_))};
}

}  // namespace talvo
