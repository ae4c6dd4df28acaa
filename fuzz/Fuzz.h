#pragma once

// Shared by the fuzz programs, which scripts/fuzz runs. Each program reads arbitrary bytes, and
// must not crash. Programs for data formats also write again what they have read: the result must
// be readable, and writing it once more must give the same bytes.

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "core/Error.h"
#include "core/JsonNull.h"
#include "platform/sim/World.h"

namespace talvo::fuzz {

/// Aborts the program with the message `what` unless the condition is true.
inline void expect(bool condition, std::string_view what) {
  if (condition) return;
  std::fprintf(stderr, "%.*s\n", static_cast<int>(what.size()), what.data());
  std::abort();
}

/// Returns the result of `action`. Aborts the program if `action` raises an Error.
template <class F>
auto mustWork(F action) {
  try {
    return action();
  } catch (const Error& error) {
    expect(false, error.message());
    std::abort();
  }
}

/// Runs one input. `read` may raise an Error, but must not leave objects alive: this would abort
/// the program.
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
