#pragma once

// Finds the names that can be used on a line of a script, for editors that complete names.

#include <set>

#include "tools/lint/CompiledScript.h"

namespace talvo {

struct VisibleNames {
  struct Name {
    std::string name;
    int line;          ///< on which it is declared
    const char* kind;  ///< "upvalue", "param" or "local"
  };
  std::vector<Name> names;  ///< those of the innermost function first
  /// The names of globals and fields anywhere in the script, and other texts that could be names.
  std::set<std::string> constants;

  /// Returns the names that can be used on this line. Lines count from 1; a lower number raises an
  /// Error.
  static VisibleNames at(int line, const FunctionDescription& script);
};

}  // namespace talvo
