#pragma once

namespace talvo {

class ModuleRegistry;

namespace NetModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace NetModules

}  // namespace talvo
