#pragma once

// The host's menus and buttons, as far as they show which commands can be run now.

#include <string_view>

namespace talvo {

class HxCommandManagerImp {
 public:
  virtual ~HxCommandManagerImp() = default;
  /// Called on the thread that registered the command: at once, and whenever its state changes.
  virtual void updateCommandState(std::string_view name, bool enabled) = 0;
};

}  // namespace talvo
