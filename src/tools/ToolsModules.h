#pragma once

namespace talvo {

class ModuleRegistry;

namespace ToolsModules {

/// Adds what this folder has for others to find by name: what scripts can do with objects. A method
/// is a line here, written when a script needs it.
void addTo(ModuleRegistry& registry);

}  // namespace ToolsModules

}  // namespace talvo
