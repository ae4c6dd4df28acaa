#pragma once

namespace talvo {

class ModuleRegistry;

namespace ToolsModules {

/// Adds what this folder has for others to find by name: the tools, and what scripts can do with
/// the rest of the app. A function's or method's name and arguments are those that it has in C++.
void addTo(ModuleRegistry& registry);

// The greater parts of that.

void addUtilitiesTo(ModuleRegistry& registry);
void addThreadsTo(ModuleRegistry& registry);
void addStoresTo(ModuleRegistry& registry);

}  // namespace ToolsModules

}  // namespace talvo
