/*
 * Makes test images in memory as the bytes of whole files, and describes pictures by their
 * colours. A test can take the picture of `flag`, turn it with `heldAt` to match an orientation
 * tag, and encode it with one of the makers. `colorsOf` then tells in words where each colour is
 * after decoding. The makers of RGB and raw TIFFs share the `tiffOf` that takes callbacks.
 */
#pragma once

// Image files for tests: samples from phones and cameras, which packages of Debian install, and
// files that are made here.

#include <libheif/heif.h>
#include <png.h>
#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <tiffio.hxx>

#include "images/Picture.h"

namespace talvo::pictures {

/// JPEGs of the letter F in all eight EXIF orientations, photos without pixels, and malformed
/// files.
inline const std::filesystem::path kExif = "/usr/share/gocode/src/github.com/rwcarlsen/goexif/exif";
/// Photos and a video from phones.
inline const std::filesystem::path kPhones = "/usr/share/forensics-samples/original-files";

inline std::string fileAt(const std::filesystem::path& path) {
  // A file that can't be opened gives an empty string, not an error.
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// Makes a picture with a different colour in each quarter. `colorsOf` names these colours: "red
/// green, blue white".
inline Bitmap flag(Size size = {160, 120}) {
  Bitmap pixels(size);
  for (int y = 0; y < size.height; y++)
    for (int x = 0; x < size.width; x++) {
      const bool isRight = 2 * x >= size.width, isLow = 2 * y >= size.height;
      // Upper left is (230, 20, 20), upper right (20, 230, 20), lower left (20, 20, 230) and lower
      // right (230, 230, 230). With four different quarters, each of the eight orientations looks
      // different.
      const uint8_t color[] = {static_cast<uint8_t>(isRight == isLow ? 230 : 20),
                               static_cast<uint8_t>(isRight ? 230 : 20),
                               static_cast<uint8_t>(isLow ? 230 : 20), 255};
      std::memcpy(pixels.row(y) + ptrdiff_t{4} * x, color, 4);
    }
  return pixels;
}
inline std::string colorsOf(const Bitmap& pixels) {
  // Looks at the middle of each quarter, away from the edges that scaling and lossy formats blur.
  auto colorAt = [&](int quarterX, int quarterY) {
    const Size size = pixels.size();
    const uint8_t* color =
        pixels.row(size.height * quarterY / 4) + ptrdiff_t{4} * (size.width * quarterX / 4);
    const char* const names[] = {"black", "red",  "green", "yellow",
                                 "blue",  "pink", "cyan",  "white"};
    // The limit 128 leaves room for losses: (20, 20, 230) gives 0 + 0 + 4, blue.
    return std::string(names[(color[0] > 128) + 2 * (color[1] > 128) + 4 * (color[2] > 128)]);
  };
  return colorAt(1, 1) + " " + colorAt(3, 1) + ", " + colorAt(1, 3) + " " + colorAt(3, 3);
}
/// Returns the pixels as a camera stores them in a file with that EXIF orientation.
inline Bitmap heldAt(int orientation, Bitmap upright) {
  // Bitmap::turned makes a stored picture upright, so this needs the opposite turn. The quarter
  // turns 6 and 8 undo each other; the other orientations undo themselves.
  const int back = orientation == 6 ? 8 : orientation == 8 ? 6 : orientation;
  return std::move(upright).turned(back);
}

inline std::string pngOf(const Bitmap& pixels) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = static_cast<uint32_t>(pixels.size().width);
  image.height = static_cast<uint32_t>(pixels.size().height);
  image.format = PNG_FORMAT_RGBA;
  png_alloc_size_t size = 0;
  // Without a buffer, libpng only stores the needed length in `size`. The row stride 0 demands
  // that the bitmap's rows follow each other without gaps.
  png_image_write_to_memory(&image, nullptr, &size, 0, pixels.row(0), 0, nullptr);
  std::string file(size, '\0');
  png_image_write_to_memory(&image, file.data(), &size, 0, pixels.row(0), 0, nullptr);
  file.resize(size);
  return file;
}

inline std::string heicOf(const Bitmap& pixels) {
  const auto [width, height] = pixels.size();
  heif_context* context = heif_context_alloc();
  heif_encoder* encoder = nullptr;
  heif_context_get_encoder_for_format(context, heif_compression_HEVC, &encoder);
  heif_encoder_set_lossy_quality(encoder, 80);
  heif_image* image = nullptr;
  // The upper left pixel decides for the whole picture: if it is opaque, the alpha of all pixels
  // is left out.
  const bool isOpaque = pixels.row(0)[3] == 255;
  heif_image_create(width, height, heif_colorspace_RGB,
                    isOpaque ? heif_chroma_interleaved_RGB : heif_chroma_interleaved_RGBA, &image);
  heif_image_add_plane(image, heif_channel_interleaved, width, height, 8);
  int stride = 0;
  uint8_t* plane = heif_image_get_plane(image, heif_channel_interleaved, &stride);
  // The plane's rows are `stride` bytes apart, which may be more than their pixels take.
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++)
      std::memcpy(plane + ptrdiff_t{stride} * y + ptrdiff_t{isOpaque ? 3 : 4} * x,
                  pixels.row(y) + ptrdiff_t{4} * x, isOpaque ? 3 : 4);
  heif_image_handle* handle = nullptr;
  heif_context_encode_image(context, image, encoder, nullptr, &handle);
  std::string file;
  // libheif passes the finished bytes to this callback, and `&file` from heif_context_write as
  // `target`.
  heif_writer writer{1, [](heif_context*, const void* bytes, size_t size, void* target) {
                       static_cast<std::string*>(target)->append(static_cast<const char*>(bytes),
                                                                 size);
                       return heif_error{};
                     }};
  heif_context_write(context, &writer, &file);
  heif_image_handle_release(handle);
  heif_image_release(image);
  heif_encoder_release(encoder);
  heif_context_free(context);
  return file;
}

/// Makes a TIFF file. `describe` sets all tags except the size, and `bytesOf` returns the bytes of
/// a row.
inline std::string tiffOf(Size size, const std::function<void(TIFF*)>& describe,
                          const std::function<std::string(int y)>& bytesOf) {
  std::ostringstream file;
  TIFF* tiff = TIFFStreamOpen("made", &file);
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, size.width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, size.height);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, size.height);
  // Comes after the default of one strip, which it may replace, and before the first row, whose
  // length depends on its tags.
  describe(tiff);
  for (int y = 0; y < size.height; y++) {
    std::string row = bytesOf(y);
    TIFFWriteScanline(tiff, row.data(), static_cast<uint32_t>(y), 0);
  }
  // Writes the directory of tags, so `file` is complete only after this.
  TIFFClose(tiff);
  return file.str();
}

inline std::string tiffOf(const Bitmap& pixels, int orientation) {
  return tiffOf(
      pixels.size(),
      [&](TIFF* tiff) {
        TIFFSetField(tiff, TIFFTAG_ORIENTATION, orientation);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 3);
        // Replaces the single strip: 120 rows make 17 strips of 7 rows and one of a single row.
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 7);
      },
      [&](int y) {
        std::string row;
        for (int x = 0; x < pixels.size().width; x++)
          row.append(reinterpret_cast<const char*>(pixels.row(y)) + ptrdiff_t{4} * x, 3);
        return row;
      });
}

/// Makes a raw photo: each pixel has only one of the colours red, green and blue, as a camera's
/// sensor sees it.
inline std::string dngOf(const Bitmap& pixels, int orientation) {
  return tiffOf(
      pixels.size(),
      [&](TIFF* tiff) {
        const uint16_t two[] = {2, 2};
        const float matrix[] = {3.24F, -1.54F, -0.50F, -0.97F, 1.88F, 0.04F, 0.06F, -0.20F, 1.06F};
        const float neutral[] = {1, 1, 1};
        TIFFSetField(tiff, TIFFTAG_ORIENTATION, orientation);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_CFA);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 16);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
        TIFFSetField(tiff, TIFFTAG_CFAREPEATPATTERNDIM, two);
        // Must agree with `color` below, which is 0, 1 in even rows and 1, 2 in odd ones.
        TIFFSetField(tiff, TIFFTAG_CFAPATTERN, 4, "\0\1\1\2");
        TIFFSetField(tiff, TIFFTAG_DNGVERSION, "\1\4\0\0");
        TIFFSetField(tiff, TIFFTAG_MAKE, "Talvo");
        TIFFSetField(tiff, TIFFTAG_MODEL, "Test");
        TIFFSetField(tiff, TIFFTAG_UNIQUECAMERAMODEL, "Talvo Test");
        TIFFSetField(tiff, TIFFTAG_COLORMATRIX1, 9, matrix);
        TIFFSetField(tiff, TIFFTAG_ASSHOTNEUTRAL, 3, neutral);
      },
      [&](int y) {
        std::string row;
        for (int x = 0; x < pixels.size().width; x++) {
          const int color = (y % 2) + (x % 2);
          // Puts the 8 bits into the upper half of a 16-bit sample, low byte first: 230 becomes
          // 58880 on a little-endian machine, whose byte order libtiff uses for a new file.
          row += '\0';
          row += static_cast<char>(pixels.row(y)[ptrdiff_t{4} * x + color]);
        }
        return row;
      });
}

}  // namespace talvo::pictures
