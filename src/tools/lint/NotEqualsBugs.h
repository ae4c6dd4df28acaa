#pragma once

// Finds `not a == 1`: it negates first, so it's never true. `a ~= 1` was meant.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Warnings of the kind "notequals" for a function and those in it.
void findNotEqualsBugs(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
