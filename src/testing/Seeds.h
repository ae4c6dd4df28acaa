#pragma once

#include <cstdint>
#include <cstdlib>
#include <ranges>

namespace talvo {

/// The seeds of a random test: 1 to `count`. TEST_SEEDS=FIRST-LAST asks for others, as
/// `scripts/histories` does, and TEST_SEEDS=17 for the one that failed.
inline auto seeds(uint64_t count) {
  uint64_t first = 1;
  if (const char* wanted = std::getenv("TEST_SEEDS")) {
    char* next = nullptr;
    first = std::strtoull(wanted, &next, 10);
    count = *next == '-' ? std::strtoull(next + 1, nullptr, 10) : first;
  }
  return std::views::iota(first, count + 1);
}

}  // namespace talvo
