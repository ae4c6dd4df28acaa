#pragma once

// The system's source of chance. Fit for keys and tokens: nobody can foresee it.

#include <cstddef>
#include <span>

namespace talvo {

class Randomness {
 public:
  virtual ~Randomness() = default;
  /// Fills the bytes; from any thread.
  virtual void fill(std::span<std::byte> bytes) = 0;
};

}  // namespace talvo
