#pragma once

namespace talvo {

class ModuleRegistry;

namespace ToolsModules {

/// Registers the modules of this folder: the tools, and those through which scripts use the rest of
/// the app. Functions and methods have the same names and arguments there as in C++.
void addTo(ModuleRegistry& registry);

// Parts of `addTo`, which calls them.

void addUtilitiesTo(ModuleRegistry& registry);
void addThreadsTo(ModuleRegistry& registry);
void addStoresTo(ModuleRegistry& registry);
void addLibraryTo(ModuleRegistry& registry);

}  // namespace ToolsModules

}  // namespace talvo
