#pragma once

// Pixels in memory while a picture is being made: rows from the top, four bytes a pixel, which are
// red, green, blue and 255. Sizes are in pixels.

#include <cstdint>
#include <memory>

#include "core/PlainValues.h"

namespace talvo {

struct Size {
  int width = 0;
  int height = 0;
  bool operator==(const Size&) const = default;
  /// That part of both sides, rounded, but a pixel at least.
  Size scaledBy(double scale) const noexcept;
  /// As seen once a picture with that orientation (see Bitmap::turned) stands upright.
  Size turned(int orientation) const noexcept {
    return orientation >= 5 ? Size{height, width} : *this;
  }
};

class Bitmap {
 public:
  Bitmap() = default;
  /// The pixels hold anything at first.
  explicit Bitmap(Size size);

  Size size() const noexcept { return size_; }
  uint8_t* row(int y) noexcept { return bytes_.get() + rowBytes() * y; }
  const uint8_t* row(int y) const noexcept { return bytes_.get() + rowBytes() * y; }
  ptrdiff_t rowBytes() const noexcept { return ptrdiff_t{4} * size_.width; }

  /// Made smaller: each new pixel is the mean of those that it covers. No side grows.
  Bitmap scaledTo(Size size) &&;
  Bitmap scaledTo(Size size) const&;
  /// Made upright, for an orientation as EXIF counts them: 1 is upright, 3 upside down, 6 lies on
  /// its left side, and so on up to 8. Any other number leaves it as it is.
  Bitmap turned(int orientation) &&;
  Bitmap cropped(int left, int top, Size size) const;

  /// The pixels, for a value.
  SharedBytes share() &&;

 private:
  Bitmap shrunk(Size size) const;

  Size size_;
  std::unique_ptr<uint8_t[]> bytes_;
};

}  // namespace talvo
