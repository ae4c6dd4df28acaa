#pragma once

// What the passes find in a script: UndeclaredGlobals, UnusedLocals, ShadowLocals, NotEqualsBugs.

#include <string>
#include <vector>

namespace talvo {

struct ScriptWarning {
  const char* kind;
  std::string name;  ///< what it's about; empty for "notequals"
  int line;
};
using ScriptWarnings = std::vector<ScriptWarning>;

/// Locals of these names are never reported: those that loops need, and one that nobody wants.
inline bool isIgnoredLocal(std::string_view name) {
  return name.starts_with("(for ") || name == "_";
}

}  // namespace talvo
