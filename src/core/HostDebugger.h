#pragma once

// The debugger that watches a process, if any (Process::debugger).

#include <string_view>

namespace talvo {

/// Called from any thread.
class HostDebugger {
 public:
  virtual ~HostDebugger() = default;
  /// Code asks to stop here; the reason is shown. Returns when the developer lets the thread go on.
  virtual void halt(std::string_view reason) = 0;
  /// An Error is being made, most likely to be thrown. May stop the thread as well.
  virtual void noteError(std::string_view message) = 0;
};

}  // namespace talvo
