#pragma once

// How much memory the app takes. A host that can tell provides it to the process; else all is 0.

namespace talvo {

class HxAppMemoryUsage {
 public:
  virtual ~HxAppMemoryUsage() = default;

  /// In bytes.
  struct Usage {
    double virtualMemory = 0;
    double realMemory = 0;
  };
  virtual Usage getCurrentUsage() const { return {}; }
  /// The most that it was so far.
  virtual Usage getPeakUsage() const { return {}; }
};

}  // namespace talvo
