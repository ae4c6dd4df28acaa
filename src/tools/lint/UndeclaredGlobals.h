#pragma once

// Finds globals that a script uses and nobody declares, and modules that it asks for and never
// uses. `require "X"` declares X, and so does `declare "x"`.

#include <functional>
#include <map>

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

struct UndeclaredGlobals {
  std::map<std::string, int> globals;  ///< with the line where each is first used
  ScriptWarnings reqdotlua;            ///< modules that are asked for by the name of their file
  ScriptWarnings unusedglobal;         ///< declared, and never used

  using IsAllowed = std::function<bool(const std::string& name)>;
  /// What the script itself sets at its top is declared too, unless the configuration's
  /// `linter.allowTopLevelGlobals` is false.
  static UndeclaredGlobals in(const FunctionDescription& script, const IsAllowed& isAllowed);
};

}  // namespace talvo
