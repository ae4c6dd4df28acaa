#include <libraw/libraw.h>

#include <cstring>

#include "core/Error.h"
#include "images/Codec.h"

/// A function of OpenMP, with which LibRaw runs several threads. Its header only exists for one
/// compiler.
extern "C" void omp_set_num_threads(int count);

namespace talvo {

namespace {

void check(int error) {
  if (error != LIBRAW_SUCCESS) throw Error("RAW: " + std::string(libraw_strerror(error)));
}

/// The object is on the heap because it's too large for the stack.
std::unique_ptr<LibRaw> open(std::string_view bytes) {
  auto raw = std::make_unique<LibRaw>();
  raw->imgdata.params.max_raw_memory_mb = 1024;
  raw->set_dataerror_handler([](void*, const char*, int) {}, nullptr);  // the default one prints
  // LibRaw doesn't write into the buffer.
  check(raw->open_buffer(const_cast<char*>(bytes.data()), bytes.size()));
  return raw;
}

PictureFacts readFacts(std::string_view bytes) {
  auto raw = open(bytes);
  check(raw->adjust_sizes_info_only());
  const Size size{raw->imgdata.sizes.iwidth, raw->imgdata.sizes.iheight};
  checkSize(size, bytes);
  return {.size = size, .isUpright = true};
}

Bitmap decode(std::string_view bytes, double scale) {
  auto raw = open(bytes);
  libraw_output_params_t& wanted = raw->imgdata.params;
  wanted.use_camera_wb = 1;
  wanted.half_size = scale <= 0.5;
  omp_set_num_threads(1);  // or its threads keep all cores busy, even while they wait
  check(raw->unpack());
  check(raw->dcraw_process());
  int error = LIBRAW_SUCCESS;
  const std::unique_ptr<libraw_processed_image_t, void (*)(libraw_processed_image_t*)> image(
      raw->dcraw_make_mem_image(&error), LibRaw::dcraw_clear_mem);
  check(error);
  if (!image || image->type != LIBRAW_IMAGE_BITMAP || image->bits != 8)
    throw Error("RAW: The picture can't be read");
  Bitmap pixels({image->width, image->height});
  const int colors = image->colors;
  const uint8_t* source = image->data;
  for (uint8_t* pixel = pixels.row(0); pixel < pixels.row(pixels.size().height); pixel += 4) {
    for (int i = 0; i < 3; i++) pixel[i] = source[colors == 3 ? i : 0];
    pixel[3] = 255;
    source += colors;
  }
  return pixels;
}

/// Whether LibRaw can read the file. `isDng` says whether it has to be a DNG or must not be one.
bool isRaw(std::string_view bytes, bool isDng) {
  // Other files are refused here to save time: LibRaw recognises many formats by the size of the
  // file.
  if (!bytes.starts_with("II") && !bytes.starts_with("MM") && !bytes.starts_with("FUJIFILM") &&
      !bytes.substr(std::min(bytes.size(), size_t{4})).starts_with("ftypcrx "))
    return false;
  try {
    return (open(bytes)->imgdata.idata.dng_version != 0) == isDng;
  } catch (const Error&) {
    return false;
  }
}

constexpr std::string_view kDngExtensions[] = {"dng"};
constexpr std::string_view kRawExtensions[] = {"arw", "cr2", "cr3", "nef", "orf",
                                               "pef", "raf", "rw2", "srw"};

}  // namespace

constinit const Codec kDngCodec{"image/dng", kDngExtensions,
                                [](std::string_view bytes) { return isRaw(bytes, true); },
                                readFacts, decode};

constinit const Codec kRawCodec{"application/octet-stream", kRawExtensions,
                                [](std::string_view bytes) { return isRaw(bytes, false); },
                                readFacts, decode};

}  // namespace talvo
