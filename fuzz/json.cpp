/*
 * Decodes web JSON, then checks that the text written from it can be parsed and is written again
 * unchanged.
 */
#include "util/Json.h"

#include "Fuzz.h"
#include "util/LkJsonDecoder.h"

using namespace talvo;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return fuzz::run(data, size, [](std::string_view text) {
    Value value = LkJsonDecoder::decodeWebSafeJson(text, true);
    std::string written = Json::to_string(value);
    Value again = fuzz::mustWork([&] { return Json::to_value(written); });
    fuzz::expect(Json::to_string(again) == written, "the text changes");
    // Nothing is compared here; this path only has to end without a crash.
    Json::to_string(LkJsonDecoder::decodeWebSafeJson_stripNull(value), "\t");
  });
}
