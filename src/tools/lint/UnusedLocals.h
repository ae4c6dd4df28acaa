#pragma once

// Finds locals, parameters and loop variables that nobody reads. A table that a function makes,
// fills and drops isn't read either.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Warnings of the kinds "local", "parameter" and "loop-local" for a function and those in it.
void findUnusedLocals(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
