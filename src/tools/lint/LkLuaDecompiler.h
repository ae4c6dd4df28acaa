#pragma once

// Finds faults in scripts without running them: it examines their compiled form. (It doesn't turn
// that back into source text.) `talvo lint FILE` prints the faults for people. Tools written as
// scripts use the module `LkLuaDecompiler`:
//
//   require "LkLuaDecompiler"
//   for _, warning in ipairs(LkLuaDecompiler.findWarningsInLuaSource(text)) do
//     print(warning.line, warning.kind, warning.name)
//   end
//
// The kinds of warnings:
//
// "global"        a global that isn't declared (UndeclaredGlobals.h)
// "unusedglobal"  a module that is required, or a global declared, but never used
// "reqdotlua"     `require` with a file's name, such as "X.lua"
// "notequals"     `not a == 1` (NotEqualsBugs.h)
// "local", "parameter", "loop-local"   a variable that is never read (UnusedLocals.h)
// "shadow"        a local that hides another (ShadowLocals.h)
//
// If a text can't be compiled, findSeriousWarningsInLuaSource and findUndeclaredGlobalsInLuaSource
// return {[message] = true} to scripts. The other functions raise an error.
//
// getFunctionDescription(f) returns the compiled form of a function, and crackInstructions(code)
// decodes its instructions (CompiledScript.h).

#include "tools/lint/ScriptWarning.h"
#include "tools/lint/UndeclaredGlobals.h"

namespace talvo {

class ModuleRegistry;

namespace LkLuaDecompiler {

/// Returns whether scripts may use this global without declaring it.
bool canOmitDeclaration(std::string_view name);

// These raise an Error if the script can't be compiled.

/// Finds what is surely a mistake: the kinds "global", "unusedglobal", "reqdotlua" and "notequals".
ScriptWarnings findSeriousWarningsInLuaSource(
    const Script& script, const UndeclaredGlobals::IsAllowed& isAllowed = canOmitDeclaration);
/// Finds the other kinds: variables that are never read, or that hide others.
ScriptWarnings findWarningsInLuaSource(const Script& script);

/// Returns a warning's message for people, without the file and line.
std::string describe(const ScriptWarning& warning);

void addTo(ModuleRegistry& registry);

}  // namespace LkLuaDecompiler

}  // namespace talvo
