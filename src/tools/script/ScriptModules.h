#pragma once

// Lets scripts find modules, and the methods of objects.

#include <string>

struct lua_State;

namespace talvo {

class ModuleRegistry;

namespace ScriptModules {

/// Adds the function `require` to an engine, and methods to its objects.
void open(lua_State* lua);

/// Makes the scripts of a folder available as modules: X.lua is the module X, unless there already
/// is another module X.
void addScripts(ModuleRegistry& registry, std::string folder);

}  // namespace ScriptModules

}  // namespace talvo
