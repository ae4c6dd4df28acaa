#pragma once

// The debugger that a developer has attached to the app, if any.

#include <functional>

namespace talvo {

/// What all threads of a process share: `process.shared<HostDebugger>()`. The host sets it before
/// any thread starts; without it nothing stops.
struct HostDebugger {
  /// Stops in the debugger. Called in debug mode only.
  std::function<void()> halt = [] {};
};

}  // namespace talvo
