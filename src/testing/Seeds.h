#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <ranges>
#include <string>

namespace talvo {

/// Returns the seeds for a random test: 1 to `count`. The environment variable TEST_SEEDS selects
/// others: TEST_SEEDS=FIRST-LAST for a range (scripts/histories uses this), or TEST_SEEDS=17 to
/// repeat a single one.
inline auto seeds(uint64_t count) {
  uint64_t first = 1;
  if (const char* wanted = std::getenv("TEST_SEEDS")) {
    char* next = nullptr;
    first = std::strtoull(wanted, &next, 10);
    count = *next == '-' ? std::strtoull(next + 1, nullptr, 10) : first;
  }
  return std::views::iota(first, count + 1);
}

/// Calls `run` with one seed after another until one fails, and then reports that seed and `story`.
inline void runSeeds(uint64_t count, const std::string& story,
                     const std::function<void(uint64_t seed)>& run) {
  for (uint64_t seed : seeds(count)) {
    run(seed);
    if (!testing::Test::HasFailure()) continue;
    ADD_FAILURE() << "TEST_SEEDS=" << seed << ":" << story;
    return;
  }
}

}  // namespace talvo
