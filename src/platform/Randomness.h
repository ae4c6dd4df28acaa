#pragma once

// The interface to the system's random numbers. They can't be predicted, so they can be used for
// keys and tokens.

#include <cstddef>
#include <span>

namespace talvo {

class Randomness {
 public:
  virtual ~Randomness() = default;
  /// Fills the span with random bytes. Can be called on any thread.
  virtual void fill(std::span<std::byte> bytes) = 0;
};

}  // namespace talvo
