#pragma once

// Values on their way to another thread: plain values and data blobs only, copied into one buffer.
// Nothing else fits in, so a reference can't cross by accident. Blobs share their bytes.

#include <memory>
#include <string>
#include <vector>

#include "core/Value.h"

namespace talvo {

/// Bytes that threads share; they never change.
using SharedBytes = std::shared_ptr<const std::string>;

/// A data blob as a value. The operations on blobs are in util/LkData.h.
class DataBlob final : public Object {
 public:
  explicit DataBlob(SharedBytes bytes) : bytes_(std::move(bytes)) {}
  std::string_view className() const noexcept override { return "LkData"; }
  std::string_view view() const noexcept { return *bytes_; }
  const SharedBytes& bytes() const noexcept { return bytes_; }

 private:
  SharedBytes bytes_;
};

class PlainValues {
 public:
  PlainValues() = default;
  /// Raises an Error for a function, an object that is no blob, or tables nested deeper than 100
  /// levels (so also for a table that holds itself).
  explicit PlainValues(Args values);

  /// Copies for the calling thread.
  Values values() const;
  size_t size() const noexcept { return count_; }
  /// What the values weigh, blobs included.
  size_t bytes() const noexcept;

 private:
  std::string buffer_;
  std::vector<SharedBytes> blobs_;
  uint32_t count_ = 0;
};

}  // namespace talvo
