/*
 * Reads a table from its text, writes it and reads that again; writing it a second time must give
 * the same text.
 */
#include "core/LkTableArchiving.h"
#include "Fuzz.h"

using namespace talvo;
using namespace talvo::LkTableArchiving;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return fuzz::run(data, size, [](std::string_view text) {
    Outcome read = simpleTableFromChunkString(text);
    // Input that yields no data has nothing to write, so the run ends early.
    if (!read.isData()) return;
    std::string written = simpleTableToChunkString(read[0].table());
    Outcome again = simpleTableFromChunkString(written);
    fuzz::expect(again.isData(), again.toText());
    fuzz::expect(simpleTableToChunkString(again[0].table()) == written, "the text changes");
  });
}
