#pragma once

// Finds locals, parameters and loop variables that are never read. A table that is only created and
// filled counts as never read.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Adds a warning of the kind "local", "parameter" or "loop-local" for each variable that is never
/// read, in a function and the functions in it.
void findUnusedLocals(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
