#pragma once

// How much memory the app uses. A host that knows this provides its own implementation to the
// process. By default all numbers are 0.

namespace talvo {

class HxAppMemoryUsage {
 public:
  virtual ~HxAppMemoryUsage() = default;

  /// Amounts of memory, in bytes.
  struct Usage {
    double virtualMemory = 0;
    double realMemory = 0;
  };
  virtual Usage getCurrentUsage() const { return {}; }
  /// The highest usage since the start.
  virtual Usage getPeakUsage() const { return {}; }
};

}  // namespace talvo
