#pragma once

namespace talvo {

class ModuleRegistry;

namespace ImportModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace ImportModules

}  // namespace talvo
