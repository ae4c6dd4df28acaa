#pragma once

namespace talvo {

class ModuleRegistry;

namespace AccountsModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace AccountsModules

}  // namespace talvo
