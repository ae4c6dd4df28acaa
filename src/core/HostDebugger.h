#pragma once

// The interface of a debugger that is attached to a process (see Process::debugger).

#include <string_view>

namespace talvo {

/// A debugger for a process. Its functions may be called on any thread.
class HostDebugger {
 public:
  virtual ~HostDebugger() = default;
  /// Called where the code asks for a breakpoint. Shows the reason, and returns when the developer
  /// lets the thread continue.
  virtual void halt(std::string_view reason) = 0;
  /// Called whenever an Error is constructed, which is usually just before it is thrown. May also
  /// stop the thread.
  virtual void onError(std::string_view message) = 0;
};

}  // namespace talvo
