#pragma once

namespace talvo {

class ModuleRegistry;

namespace MediaModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace MediaModules

}  // namespace talvo
