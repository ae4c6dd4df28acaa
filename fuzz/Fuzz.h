#pragma once

// What the fuzz programs share. Each reads whatever bytes it is given. What it can read it writes;
// that must be readable, and be written the same again. scripts/fuzz runs them.

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "core/Error.h"
#include "core/JsonNull.h"
#include "platform/sim/World.h"

namespace talvo::fuzz {

inline void expect(bool condition, std::string_view what) {
  if (condition) return;
  std::fprintf(stderr, "%.*s\n", static_cast<int>(what.size()), what.data());
  std::abort();
}

/// What `action` gives; it may not fail.
template <class F>
auto mustWork(F action) {
  try {
    return action();
  } catch (const Error& error) {
    expect(false, error.message());
    std::abort();
  }
}

/// Runs one input, which may fail with an Error, in a universe that is as empty afterwards.
template <class F>
int run(const uint8_t* data, size_t size, F read) {
  static sim::World world;
  static Universe& universe = world.startProcess("fuzz").main();
  Universe::Entered entered(universe);
  static const auto alive = (JsonNull::value(), universe.liveObjects());
  try {
    read(std::string_view(reinterpret_cast<const char*>(data), size));
  } catch (const Error&) {
  }
  expect(universe.liveObjects() == alive, "something is still alive");
  return 0;
}

}  // namespace talvo::fuzz
