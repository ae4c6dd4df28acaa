/*
 * Reads PNG files with libpng, from memory. The constructor of `Reader` reads everything before
 * the pixel data and checks the size; `pixels` may then be called once to decode the rest. Calls
 * that read the file go through `run`, because libpng reports an error by jumping back there, and
 * `run` turns the jump into an Error. The callbacks find their `Reader` through the pointers that
 * libpng keeps, so it must stay where it is.
 */
#include <png.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "core/Error.h"
#include "images/Codec.h"

namespace talvo {

namespace {

constexpr size_t kMostAtOnce = 16 << 20;  // the largest allocation, unless the file is larger

/// Reads one file with libpng, which reports errors with longjmp.
class Reader {
 public:
  explicit Reader(std::string_view bytes)
      : mostAtOnce_(std::max(bytes.size() + 1, kMostAtOnce)), left_(bytes) {
    png_ = png_create_read_struct_2(
        PNG_LIBPNG_VER_STRING, this,
        [](png_structp png, const char* message) {
          std::snprintf(of(png).message_, sizeof message_, "%s", message);
          png_longjmp(png, 1);
        },
        [](png_structp, const char*) {}, this,
        // A file of a few bytes may claim that gigabytes follow, and libpng would allocate them.
        [](png_structp png, png_alloc_size_t size) {
          // A null result counts as a failed allocation for libpng.
          const auto& reader = *static_cast<Reader*>(png_get_mem_ptr(png));
          return size <= reader.mostAtOnce_ ? std::malloc(size) : nullptr;
        },
        [](png_structp, void* buffer) { std::free(buffer); });
    info_ = png_create_info_struct(png_);
    png_set_read_fn(png_, this, [](png_structp png, uint8_t* buffer, size_t size) {
      std::string_view& left = of(png).left_;
      if (size > left.size()) png_error(png, "The file is cut off");
      std::memcpy(buffer, left.data(), size);
      left.remove_prefix(size);
    });
    // The destructor doesn't run if the constructor throws, so libpng's structures have to be
    // freed here.
    try {
      run([&] { png_read_info(png_, info_); });
      checkSize(size(), bytes);
    } catch (...) {
      png_destroy_read_struct(&png_, &info_, nullptr);
      throw;
    }
  }
  Reader(const Reader&) = delete;
  ~Reader() { png_destroy_read_struct(&png_, &info_, nullptr); }

  Size size() const {
    return {static_cast<int>(png_get_image_width(png_, info_)),
            static_cast<int>(png_get_image_height(png_, info_))};
  }
  std::string profile() const {
    png_charp name = nullptr;
    png_bytep profile = nullptr;
    int method = 0;
    png_uint_32 size = 0;
    // Without an embedded profile, the result is empty. Otherwise the bytes are copied, since
    // libpng owns them and frees them with `info_`.
    if (!png_get_iCCP(png_, info_, &name, &method, &profile, &size)) return {};
    return {reinterpret_cast<const char*>(profile), size};
  }
  Bitmap pixels() {
    Bitmap pixels(size());
    // Created outside `run`, so that an exception after a jump still destroys the vector and the
    // bitmap.
    std::vector<uint8_t*> rows(static_cast<size_t>(pixels.size().height));
    for (size_t y = 0; y < rows.size(); y++) rows[y] = pixels.row(static_cast<int>(y));
    run([&] {
      // These settings bring every kind of PNG to four bytes per pixel: palettes, small grey
      // depths and transparent colours are expanded, 16 bits become 8, and grey becomes RGB. The
      // filler of 255 is added just where there is no alpha channel. They have to precede
      // `png_read_update_info`, which puts them into effect.
      png_set_expand(png_);
      png_set_scale_16(png_);
      png_set_gray_to_rgb(png_);
      png_set_add_alpha(png_, 255, PNG_FILLER_AFTER);
      png_set_interlace_handling(png_);
      png_read_update_info(png_, info_);
      png_read_image(png_, rows.data());
    });
    return pixels;
  }

 private:
  static Reader& of(png_structp png) { return *static_cast<Reader*>(png_get_error_ptr(png)); }
  /// Runs `steps`, which call libpng, and raises an Error if libpng fails. They must not create
  /// objects with destructors, since longjmp skips these.
  template <class F>
  void run(F steps) {
    // `setjmp` returns 0 at first, and something else when the error callback jumps back, after it
    // has filled `message_`. Each run sets its own target, since one set in a function that has
    // returned can't be used.
    if (setjmp(png_jmpbuf(png_))) throw Error("PNG: " + std::string(message_));
    steps();
  }

  const size_t mostAtOnce_;
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  std::string_view left_;
  char message_[200];
};

PictureFacts readFacts(std::string_view bytes) {
  const Reader reader(bytes);
  return {.size = reader.size(), .profile = reader.profile()};
}

Bitmap decode(std::string_view bytes, double) {
  Reader reader(bytes);
  // Has to come before `pixels`, which allocates the whole bitmap.
  checkMemory(reader.size(), bytes);
  Bitmap pixels = reader.pixels();
  blendWithWhite(pixels.row(0), pixels.row(pixels.size().height));
  return pixels;
}

constexpr std::string_view kExtensions[] = {"png"};

}  // namespace

constinit const Codec kPngCodec{
    "image/png", kExtensions,
    [](std::string_view bytes) { return bytes.starts_with("\x89PNG\r\n\x1a\n"); }, readFacts,
    decode};

}  // namespace talvo
