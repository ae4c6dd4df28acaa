#pragma once

// Finds locals that hide another local of the same name in the same function.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Adds a warning of the kind "shadow" for each local that hides another local of the same
/// function. Also examines the functions in this function.
void findShadowLocals(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
