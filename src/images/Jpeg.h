#pragma once

// JPEG files: the format of most photos, and of all renditions.

#include "images/Codec.h"

namespace talvo::Jpeg {

struct Header {
  Size size;
  int planes;
  /// Of the whole picture that this one shows in a smaller size; 0 × 0 when the file doesn't say.
  Size reference;
};
/// Raises an Error for bytes that are no JPEG.
Header readHeader(std::string_view bytes);

/// How good a picture looks that is meant to be kept, and one for a screen.
constexpr int kForKeeping = 92;
constexpr int kForScreens = 80;
/// A file with the pixels. A `reference` is written into it.
std::string encode(const Bitmap& pixels, int quality, Size reference = {});
std::string encode(const LkImage& image, int quality);

}  // namespace talvo::Jpeg
