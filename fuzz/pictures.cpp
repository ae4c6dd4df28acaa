#include "Fuzz.h"
#include "images/Renditions.h"
#include "images/Video.h"

using namespace talvo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Each is to fail by itself.
  fuzz::run(data, size, [](std::string_view bytes) { Renditions::of(Picture(bytes)); });
  return fuzz::run(data, size, [](std::string_view bytes) {
    Video::read(bytes.size(), [bytes](uint64_t place, std::span<char> room) {
      return bytes.substr(std::min<uint64_t>(place, bytes.size())).copy(room.data(), room.size());
    });
  });
}
