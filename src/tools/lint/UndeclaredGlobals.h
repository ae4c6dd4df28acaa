#pragma once

// Finds globals that a script uses but doesn't declare, and modules that it requires but never
// uses. Both `require "X"` and `declare "X"` declare the global X.

#include <functional>
#include <map>

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

struct UndeclaredGlobals {
  std::map<std::string, int> globals;  ///< with the line where each is first used
  ScriptWarnings reqdotlua;            ///< modules required by their file's name, such as "X.lua"
  ScriptWarnings unusedglobal;         ///< names that are required or declared, but never used

  using IsAllowed = std::function<bool(const std::string& name)>;
  /// Examines a script. The globals that `isAllowed` accepts need no declaration. Neither do those
  /// that the script itself sets outside its functions, unless the configuration's
  /// `linter.allowTopLevelGlobals` is false.
  static UndeclaredGlobals in(const FunctionDescription& script, const IsAllowed& isAllowed);
};

}  // namespace talvo
