// Measures how long it takes to parse and to write the JSON text of 20,000 asset records (about 5
// MB).

#include "util/Json.h"

#include <benchmark/benchmark.h>

#include "core/Table.h"
#include "platform/sim/World.h"

namespace talvo {
namespace {

// Parses one generated JSON array into a Value, and in a second benchmark writes that Value back
// to text. Both take their input from text(), which builds the string once and returns the same
// one from then on. Each enters the main universe of a simulated process before it handles a
// Value, and ends by relating its passes to the size of that text.
const std::string& text() {
  static const std::string text = [] {
    std::string result = "[";
    // The seed is fixed and the unsigned product below wraps modulo 2^32, so each run builds the
    // same text.
    uint32_t random = 1;
    char record[512];
    for (int i = 0; i < 20000; i++) {
      random = random * 1664525u + 1013904223u;
      // A record has to fit into 512 bytes, or it would be cut and the JSON broken. Only record 0
      // goes without a leading comma, and the day stays between 01 and 28.
      snprintf(record, sizeof record,
               "%s{\"id\": \"%08x%08x%08x%08x\", \"created\": \"2014-05-%02dT10:11:12Z\", "
               "\"type\": \"asset\", \"payload\": {\"width\": %u, \"height\": %u, "
               "\"name\": \"IMG_%05d.JPG\", \"rating\": %d, \"lat\": %.15g, \"lon\": %.15g, "
               "\"tags\": [\"a%d\", \"caf\\u00e9\"], \"fav\": %s, \"x\": null}}",
               i ? ", " : "", random, random ^ 0x5bd1e995u, ~random, i, 1 + i % 28,
               600 + random % 4000, 600 + (random >> 8) % 3000, i, i % 6,
               (random % 180000) / 1000.3 - 90, (random % 360000) / 1000.7 - 180, i,
               i % 2 ? "true" : "false");
      result += record;
    }
    return result + "]";
  }();
  return text;
}

// Call this after the timed loop, when iterations() counts the finished passes.
void reportBytes(benchmark::State& state) {
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(text().size()));
}

void jsonToValue(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  for (auto _ : state) {
    Value value = Json::to_value(text());
    benchmark::DoNotOptimize(value);
  }
  reportBytes(state);
}
BENCHMARK(jsonToValue)->Unit(benchmark::kMillisecond);

void valueToJson(benchmark::State& state) {
  sim::World world;
  Universe::Entered entered(world.startProcess("bench", /*debug=*/false).main());
  // Parsed ahead of the loop, so that only the writing is timed.
  Value value = Json::to_value(text());
  for (auto _ : state) {
    std::string written = Json::to_string(value);
    benchmark::DoNotOptimize(written);
  }
  reportBytes(state);
}
BENCHMARK(valueToJson)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace talvo

BENCHMARK_MAIN();
