#pragma once

// Finds locals that hide another of their name in the same function.

#include "tools/lint/CompiledScript.h"
#include "tools/lint/ScriptWarning.h"

namespace talvo {

/// Warnings of the kind "shadow" for a function and those in it.
void findShadowLocals(const FunctionDescription& function, ScriptWarnings& warnings);

}  // namespace talvo
