/*
 * Decodes arbitrary bytes and checks that encoding the values stays stable over one more round
 * trip.
 */
#include "util/brisko.h"

#include "Fuzz.h"

using namespace talvo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return fuzz::run(data, size, [](std::string_view bytes) {
    // Not in mustWork: an Error here just means unreadable input.
    Values values = brisko::decode(bytes);
    std::string written = fuzz::mustWork([&] { return brisko::encode(values); });
    Values again = fuzz::mustWork([&] { return brisko::decode(written); });
    fuzz::expect(brisko::encode(again) == written, "the bytes change");
  });
}
