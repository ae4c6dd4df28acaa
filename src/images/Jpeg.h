#pragma once

// JPEG files: the format of most photos, and of all renditions.

#include "images/Codec.h"

namespace talvo::Jpeg {

struct Header {
  Size size;
  int planes;  ///< the number of colour components, such as 1 for a grey picture
  /// If this JPEG is a rendition, the full size of its photo; 0 × 0 if the file doesn't say.
  Size reference;
};
/// Reads the header without decoding pixels. Raises an Error if the bytes aren't a JPEG.
Header readHeader(std::string_view bytes);
/// Returns whether the bytes are a JPEG that has its end, too. Doesn't decode pixels.
bool isWhole(std::string_view bytes);

/// JPEG quality, up to 100, for photos that leave the app, and for renditions.
constexpr int kExportQuality = 92;
constexpr int kRenditionQuality = 80;
/// Returns a JPEG file with the pixels. `reference` is stored in the file as `Header::reference`.
std::string encode(const Bitmap& pixels, int quality, Size reference = {});
/// Raises an Error if the image is closed.
std::string encode(const LkImage& image, int quality);

}  // namespace talvo::Jpeg
