#pragma once

// Finds `not a == 1`. It negates `a` first, so it's never true; `a ~= 1` was meant.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Adds a warning of the kind "notequals" for each `not a == 1` in a function and the functions in
/// it. Here 1 stands for any number or text, or nil. Other comparisons aren't reported.
void findNotEqualsBugs(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
