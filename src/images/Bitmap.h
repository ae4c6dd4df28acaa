#pragma once

// An image in memory, as uncompressed pixels. Rows go from top to bottom. A pixel takes four bytes:
// red, green, blue and 255. Sizes are in pixels.

#include <cstdint>
#include <memory>

#include "core/PlainValues.h"

namespace talvo {

struct Size {
  int width = 0;
  int height = 0;
  bool operator==(const Size&) const = default;
  /// Returns the size with both sides multiplied by `scale`, rounded, and at least 1.
  Size scaledBy(double scale) const noexcept;
  /// Returns the size that an image of this size has after `Bitmap::turned(orientation)`.
  Size turned(int orientation) const noexcept {
    return orientation >= 5 ? Size{height, width} : *this;
  }
};

class Bitmap {
 public:
  Bitmap() = default;
  /// Leaves the pixels uninitialised.
  explicit Bitmap(Size size);

  Size size() const noexcept { return size_; }
  uint8_t* row(int y) noexcept { return bytes_.get() + rowBytes() * y; }
  const uint8_t* row(int y) const noexcept { return bytes_.get() + rowBytes() * y; }
  ptrdiff_t rowBytes() const noexcept { return ptrdiff_t{4} * size_.width; }

  /// Returns the bitmap scaled down to `size`. Each new pixel is the mean of the old ones that it
  /// covers. Never enlarges: a side that is already shorter than in `size` keeps its length.
  Bitmap scaledTo(Size size) &&;
  Bitmap scaledTo(Size size) const&;
  /// Returns the bitmap turned upright. `orientation` says how it lies now, with the numbers of
  /// EXIF: 1 is upright already, 3 needs half a turn, 6 a quarter turn clockwise, and so on up to
  /// 8. Other numbers change nothing.
  Bitmap turned(int orientation) &&;
  /// Returns a copy of the part of that size whose upper left corner is at `left` and `top`. The
  /// part has to lie inside the bitmap.
  Bitmap cropped(int left, int top, Size size) const;

  /// Hands over the pixels without copying them, for example to an LkImage.
  SharedBytes share() &&;

 private:
  Bitmap shrunk(Size size) const;

  Size size_;
  std::unique_ptr<uint8_t[]> bytes_;
};

}  // namespace talvo
