#pragma once

namespace talvo {

class ModuleRegistry;

namespace RuntimeModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace RuntimeModules

}  // namespace talvo
