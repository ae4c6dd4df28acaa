#include "Fuzz.h"
#include "images/Jpeg.h"
#include "images/Renditions.h"
#include "images/Video.h"

using namespace talvo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Each step has its own call, so that an Error in one doesn't skip the others.
  fuzz::run(data, size, [](std::string_view bytes) { Renditions::of(Picture(bytes)); });
  // An exported file contains metadata of the original.
  fuzz::run(data, size, [](std::string_view bytes) {
    static const std::string jpeg = Jpeg::encode(Bitmap({8, 8}), Jpeg::kExportQuality);
    Picture(bytes).withMetadata(jpeg,
                                {.description = "Norway", .captureDate = "2013-05-06T12:34:56.25"});
  });
  return fuzz::run(data, size, [](std::string_view bytes) {
    Video::read(bytes.size(), [bytes](uint64_t position, std::span<char> buffer) {
      return bytes.substr(std::min<uint64_t>(position, bytes.size()))
          .copy(buffer.data(), buffer.size());
    });
  });
}
