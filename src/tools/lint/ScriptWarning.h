#pragma once

// A fault in a script, found by one of the passes: UndeclaredGlobals, UnusedLocals, ShadowLocals,
// NotEqualsBugs.

#include <string>
#include <vector>

namespace talvo {

struct ScriptWarning {
  const char* kind;
  std::string name;  ///< of the variable or module; empty for "notequals"
  int line;
};
using ScriptWarnings = std::vector<ScriptWarning>;

/// Returns whether locals of this name are never reported: the hidden ones of loops, and `_`, which
/// stands for a value that isn't needed.
inline bool isIgnoredLocal(std::string_view name) {
  return name.starts_with("(for ") || name == "_";
}

}  // namespace talvo
