#pragma once

// What scripts find by name: modules, and the methods of objects.

#include <string>

struct lua_State;

namespace talvo {

class ModuleRegistry;

namespace ScriptModules {

/// Gives an engine its function `require`, and objects their methods.
void open(lua_State* lua);

/// Adds the scripts of a folder: X.lua is the module X, unless somebody has added another.
void addScripts(ModuleRegistry& registry, std::string folder);

}  // namespace ScriptModules

}  // namespace talvo
