#pragma once

// Finds faults in scripts without running them: it reads what they were compiled to, and makes no
// source of it. `talvo lint FILE` tells people what it finds; tools written as scripts ask the
// module `LkLuaDecompiler`:
//
//   require "LkLuaDecompiler"
//   for _, warning in ipairs(LkLuaDecompiler.findWarningsInLuaSource(text)) do
//     print(warning.line, warning.kind, warning.name)
//   end
//
// kind            what it is about
// "global"        a global that nobody declares (UndeclaredGlobals.h)
// "unusedglobal"  a module that is asked for and never used
// "reqdotlua"     `require` with the name of a file
// "notequals"     `not a == 1` (NotEqualsBugs.h)
// "local", "parameter", "loop-local"   nobody reads it (UnusedLocals.h)
// "shadow"        a local that hides another (ShadowLocals.h)
//
// getFunctionDescription(f) tells what a function was compiled to, and crackInstructions(its code)
// what its instructions are (CompiledScript.h).

#include "tools/lint/ScriptWarning.h"
#include "tools/lint/UndeclaredGlobals.h"

namespace talvo {

class ModuleRegistry;

namespace LkLuaDecompiler {

/// Whether every script may use the global.
bool canOmitDeclaration(std::string_view name);

// A script that can't be compiled raises the reason as an Error.

/// What surely is a mistake: the kinds down to "notequals".
ScriptWarnings findSeriousWarningsInLuaSource(
    const Script& script, const UndeclaredGlobals::IsAllowed& isAllowed = canOmitDeclaration);
/// The others.
ScriptWarnings findWarningsInLuaSource(const Script& script);

/// What a warning says to people.
std::string describe(const ScriptWarning& warning);

void addTo(ModuleRegistry& registry);

}  // namespace LkLuaDecompiler

}  // namespace talvo
