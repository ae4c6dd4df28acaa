#pragma once

// One interface for all image formats. Each codec wraps its own library, in its own file. No codec
// trusts the bytes: they come from memory cards, phones and servers.

#include <span>
#include <string>
#include <string_view>

#include "images/Bitmap.h"

namespace talvo {

/// What an image file says about its pixels.
struct PictureFacts {
  Size size;
  /// True if `decode` returns the picture upright. `size` is then the size of the upright picture.
  /// Otherwise the caller has to turn the pixels.
  bool isUpright = false;
  /// The file's ICC profile. If it's empty, the colours are sRGB, unless the metadata names another
  /// colour space.
  std::string profile = {};
  /// The raw EXIF and XMP data, but only for formats in which Metadata.h can't find them.
  std::string exif = {};
  std::string xmp = {};
};

struct Codec {
  std::string_view contentType;
  std::span<const std::string_view> extensions;  ///< in lower case, without the dot
  /// Returns whether the bytes begin like a file of this format.
  bool (*recognises)(std::string_view bytes);
  // `readFacts` and `decode` raise an Error for bytes that they can't read.
  /// Reads what the file says about its pixels, without decoding them.
  PictureFacts (*readFacts)(std::string_view bytes);
  /// Decodes the pixels. Where a smaller bitmap can be decoded faster, returns one whose sides are
  /// at least `scale` times as long as the whole picture's.
  Bitmap (*decode)(std::string_view bytes, double scale);
};

extern const Codec kDngCodec;
extern const Codec kHeifCodec;
extern const Codec kJpegCodec;
extern const Codec kPngCodec;
extern const Codec kRawCodec;  // raw photos of cameras, except DNG
extern const Codec kTiffCodec;

/// Raises an Error if the picture has more pixels than a file of this length can plausibly hold, or
/// than a device can process. Otherwise a file of a few bytes could make the app allocate
/// gigabytes.
void checkSize(Size size, std::string_view bytes);

/// Returns how many bytes of memory the decoding of this file may use at once.
size_t mostMemoryFor(std::string_view bytes);
/// Raises an Error if a bitmap of that size needs more than `mostMemoryFor(bytes)`.
void checkMemory(Size size, std::string_view bytes);

/// Puts transparent pixels on a white background.
void blendWithWhite(uint8_t* pixel, const uint8_t* end);

}  // namespace talvo
