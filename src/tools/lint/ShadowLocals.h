#pragma once

// Finds locals that hide another local of the same name in the same function.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Adds a warning of the kind "shadow" for each local that hides another, in a function and the
/// functions in it.
void findShadowLocals(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
