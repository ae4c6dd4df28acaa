#pragma once

// The interface to the host's menus and buttons, which show whether a command is available.

#include <string_view>

namespace talvo {

class HxCommandManagerImp {
 public:
  virtual ~HxCommandManagerImp() = default;
  /// Called when a command is registered, and whenever it is enabled or disabled. Runs on the
  /// thread that registered the command.
  virtual void updateCommandState(std::string_view name, bool enabled) = 0;
};

}  // namespace talvo
