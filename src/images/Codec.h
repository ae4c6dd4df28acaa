#pragma once

// What each format of pictures can do, behind one interface. Every codec wraps a library of its own
// and has a file to itself. Nothing in the bytes is trusted: they come from cards, phones and
// servers.

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "images/Bitmap.h"

namespace talvo {

/// What a picture's file says about its pixels.
struct PictureFacts {
  Size size;
  /// The codec itself makes the picture upright, and the size is that of the upright one.
  bool isUpright = false;
  /// An ICC profile; sRGB without one.
  std::string profile = {};
  /// Where only the codec finds them.
  std::string exif = {};
  std::string xmp = {};
};

struct Codec {
  std::string_view contentType;
  std::span<const std::string_view> extensions;  ///< of such files, in lower case
  bool (*recognises)(std::string_view bytes);
  // These raise an Error for bytes that they can't read.
  /// Reads no pixels.
  PictureFacts (*look)(std::string_view bytes);
  /// The pixels, or where that is quicker, fewer: no side is smaller than that part of the whole.
  Bitmap (*decode)(std::string_view bytes, double scale);
};

extern const Codec kDngCodec;
extern const Codec kHeifCodec;
extern const Codec kJpegCodec;
extern const Codec kPngCodec;
extern const Codec kRawCodec;  // of cameras, but for DNG
extern const Codec kTiffCodec;

/// Raises an Error when a picture claims more pixels than its bytes could hold, or than a device
/// could take: a few bytes can ask for gigabytes.
void checkSize(Size size, std::string_view bytes);

/// How much memory a picture of these bytes may take at once.
size_t mostMemoryFor(std::string_view bytes);
/// Raises an Error when a bitmap of that size would take more.
void checkMemory(Size size, std::string_view bytes);

/// What `decode` gives, for a format that can be read some rows at a time: a huge picture needn't
/// be in memory as a whole. `read` fills its rows with those of the picture from `top` on, which is
/// a multiple of `rowsAtOnce`.
Bitmap decodeByRows(std::string_view bytes, Size size, double scale, int rowsAtOnce,
                    const std::function<void(int top, Bitmap& rows)>& read);

}  // namespace talvo
