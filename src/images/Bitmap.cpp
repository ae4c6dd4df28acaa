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

using Pixel = float __attribute__((vector_size(4 * sizeof(float))));
using Bytes = uint8_t __attribute__((vector_size(4)));

Pixel load(const uint8_t* bytes) noexcept {
  Bytes pixel;
  std::memcpy(&pixel, bytes, sizeof pixel);
  return __builtin_convertvector(pixel, Pixel);
}

/// Calls with each place that lies in [from, to), at least in part, and how much of it does.
template <class F>
void forEachIn(double from, double to, int end, F call) {
  for (int i = static_cast<int>(from); i < end && i < to; i++)
    call(i, static_cast<float>(std::min(to, i + 1.0) - std::max(from, static_cast<double>(i))));
}

}  // namespace

Bitmap Bitmap::shrunk(Size size) const {
  size = {std::min(size.width, size_.width), std::min(size.height, size_.height)};
  Bitmap result(size);
  const double stepX = static_cast<double>(size_.width) / size.width;
  const double stepY = static_cast<double>(size_.height) / size.height;
  const auto part = static_cast<float>(1 / (stepX * stepY));
  std::vector<Pixel> sums(static_cast<size_t>(size_.width));
  for (int y = 0; y < size.height; y++) {
    std::ranges::fill(sums, Pixel{});
    forEachIn(y * stepY, (y + 1) * stepY, size_.height, [&](int from, float weight) {
      const uint8_t* source = row(from);
      for (Pixel& sum : sums) {
        sum += load(source) * weight;
        source += 4;
      }
    });
    uint8_t* target = result.row(y);
    for (int x = 0; x < size.width; x++) {
      Pixel sum{};
      forEachIn(x * stepX, (x + 1) * stepX, size_.width,
                [&](int from, float weight) { sum += sums[static_cast<size_t>(from)] * weight; });
      const Bytes pixel = __builtin_convertvector(sum * part + 0.5F, Bytes);
      std::memcpy(target, &pixel, sizeof pixel);
      target += 4;
    }
  }
  return result;
}

Bitmap Bitmap::turned(int orientation) && {
  if (orientation < 2 || orientation > 8) return std::move(*this);
  const auto [w, h] = std::pair<ptrdiff_t, ptrdiff_t>(size_.width, size_.height);
  // Where the upright picture begins in this one, and how to go right and down there.
  struct Way {
    ptrdiff_t begin, right, down;
  };
  const Way ways[] = {{w - 1, -1, w},       {w * h - 1, -1, -w}, {(h - 1) * w, 1, -w}, {0, w, 1},
                      {(h - 1) * w, -w, 1}, {w * h - 1, -w, -1}, {w - 1, w, -1}};
  const Way way = ways[orientation - 2];
  Bitmap upright(size_.turned(orientation));
  // Block by block, since a column of a large picture doesn't fit into the processor's cache.
  constexpr int kBlock = 32;
  for (int top = 0; top < upright.size_.height; top += kBlock)
    for (int left = 0; left < upright.size_.width; left += kBlock)
      for (int y = top; y < std::min(top + kBlock, upright.size_.height); y++) {
        const uint8_t* source = bytes_.get() + 4 * (way.begin + left * way.right + y * way.down);
        uint8_t* target = upright.row(y) + ptrdiff_t{4} * left;
        for (int x = left; x < std::min(left + kBlock, upright.size_.width); x++) {
          std::memcpy(target, source, 4);
          target += 4;
          source += 4 * way.right;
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
