/*
 * Reads TIFF files from memory with libtiff, which gets at the bytes through callbacks that work
 * on a `Source`. `Reader` opens the file and checks its size; `readFacts` adds the colour profile,
 * and `decode` lets libtiff convert whatever the file holds to RGBA. The pixels keep the
 * orientation of the file, and `isUpright` stays false, so that the caller turns them. Transparent
 * pixels end up on white.
 */
#include <tiffio.h>

#include <algorithm>
#include <cstring>

#include "core/Error.h"
#include "images/Codec.h"

namespace talvo {

namespace {

/// The file's bytes and the current position, for the callbacks of libtiff.
struct Source {
  std::string_view bytes;
  uint64_t position = 0;
};

tmsize_t readFrom(thandle_t handle, void* buffer, tmsize_t size) {
  auto& source = *static_cast<Source*>(handle);
  // The position may lie beyond the end, because `seek` doesn't limit it. Returning 0 here also
  // keeps the subtraction below from wrapping around.
  if (source.position >= source.bytes.size() || size <= 0) return 0;
  const size_t count = std::min(static_cast<size_t>(size), source.bytes.size() - source.position);
  std::memcpy(buffer, source.bytes.data() + source.position, count);
  source.position += count;
  return static_cast<tmsize_t>(count);
}

toff_t seek(thandle_t handle, toff_t position, int from) {
  auto& source = *static_cast<Source*>(handle);
  // Positions are unsigned, so a step back arrives as a huge number, and the addition wraps around
  // to the right place.
  if (from == SEEK_CUR) position += source.position;
  if (from == SEEK_END) position += source.bytes.size();
  return source.position = position;
}

class Reader {
 public:
  explicit Reader(std::string_view bytes) : source_{bytes} {
    constexpr tmsize_t kMostMemory = 256 << 20;
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(
        TIFFOpenOptionsAlloc(), TIFFOpenOptionsFree);
    auto ignore = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
    // Limits a single allocation to 256 MiB, whatever sizes the file claims.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kMostMemory);
    // In the mode, "m" turns off memory mapping, so libtiff uses the read callback. Writing does
    // nothing, and neither does closing, since the bytes belong to the caller.
    tiff_.reset(TIFFClientOpenExt(
        "picture", "rm", &source_, readFrom, [](thandle_t, void*, tmsize_t) { return tmsize_t{0}; },
        seek, [](thandle_t) { return 0; },
        [](thandle_t handle) { return toff_t{static_cast<Source*>(handle)->bytes.size()}; },
        nullptr, nullptr, options.get()));
    uint32_t width = 0, height = 0;
    if (!tiff_ || !TIFFGetField(tiff_.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff_.get(), TIFFTAG_IMAGELENGTH, &height))
      throw Error("The TIFF file holds no picture");
    // A side above the range of int turns negative, for example 4294967295 into -1, and
    // `checkSize` refuses it.
    size_ = {static_cast<int>(width), static_cast<int>(height)};
    checkSize(size_, bytes);
  }
  TIFF* get() const noexcept { return tiff_.get(); }
  Size size() const noexcept { return size_; }

 private:
  // libtiff keeps the address of this member, so a `Reader` must not be moved. It's declared
  // before `tiff_` in order to outlive it, because closing may still use the callbacks.
  Source source_;
  std::unique_ptr<TIFF, void (*)(TIFF*)> tiff_{nullptr, TIFFClose};
  Size size_;
};

PictureFacts readFacts(std::string_view bytes) {
  const Reader reader(bytes);
  PictureFacts facts{.size = reader.size()};
  uint32_t size = 0;
  void* profile = nullptr;
  // The profile belongs to libtiff, so it's copied before the reader closes the file.
  if (TIFFGetField(reader.get(), TIFFTAG_ICCPROFILE, &size, &profile))
    facts.profile.assign(static_cast<const char*>(profile), size);
  return facts;
}

/// Whether pixels may be transparent. Other additional channels, such as a program's mask, are
/// ignored.
bool hasOpacity(TIFF* tiff) {
  uint16_t count = 0;
  const uint16_t* kinds = nullptr;
  // Looks at the first additional channel alone.
  return TIFFGetField(tiff, TIFFTAG_EXTRASAMPLES, &count, &kinds) && count > 0 &&
         kinds[0] != EXTRASAMPLE_UNSPECIFIED;
}

Bitmap decode(std::string_view bytes, double) {
  const Reader reader(bytes);
  checkMemory(reader.size(), bytes);
  TIFFRGBAImage image;
  char message[1024];
  if (!TIFFRGBAImageOK(reader.get(), message) ||
      !TIFFRGBAImageBegin(&image, reader.get(), true, message))
    throw Error("The TIFF file can't be read: " + std::string(message));
  // Declared after `reader`, so it's cleaned up while the file is still open.
  const std::unique_ptr<TIFFRGBAImage, void (*)(TIFFRGBAImage*)> owned(&image, TIFFRGBAImageEnd);
  // Leaves the picture as it lies in the file: it's turned later.
  image.req_orientation = image.orientation;
  // libtiff returns the colours of transparent pixels as seen on black. A white background adds the
  // light that the pixel lets through.
  const bool needsWhiteBackground = hasOpacity(reader.get());
  Bitmap pixels(reader.size());
  // libtiff packs a pixel into a 32-bit number with red in the lowest byte. On a little-endian
  // processor, this gives the byte order of `Bitmap`.
  if (!TIFFRGBAImageGet(&image, reinterpret_cast<uint32_t*>(pixels.row(0)),
                        static_cast<uint32_t>(pixels.size().width),
                        static_cast<uint32_t>(pixels.size().height)))
    throw Error("The TIFF file can't be read");
  // A stored red of 100 with an opacity of 128 becomes 100 + 255 - 128 = 227. The minimum catches
  // files whose colours are larger than their opacity. The fourth byte is set last, since the sum
  // needs the old value.
  for (uint8_t* pixel = pixels.row(0); pixel < pixels.row(pixels.size().height); pixel += 4) {
    if (needsWhiteBackground)
      for (int i = 0; i < 3; i++)
        pixel[i] = static_cast<uint8_t>(std::min(255, pixel[i] + 255 - pixel[3]));
    pixel[3] = 255;
  }
  return pixels;
}

constexpr std::string_view kExtensions[] = {"tif", "tiff"};

}  // namespace

constinit const Codec kTiffCodec{"image/tiff", kExtensions,
                                 [](std::string_view bytes) {
                                   using namespace std::string_view_literals;
                                   // The suffix keeps the zero byte in the comparison. As plain C
                                   // strings, these would end there, and the second would match
                                   // any file that starts with "MM".
                                   return bytes.starts_with("II*\0"sv) ||
                                          bytes.starts_with("MM\0*"sv);
                                 },
                                 readFacts, decode};

}  // namespace talvo
