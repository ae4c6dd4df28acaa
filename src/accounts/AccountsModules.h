#pragma once

namespace talvo {

class ModuleRegistry;

namespace AccountsModules {

/// Registers the modules of this folder that are looked up by name.
void addTo(ModuleRegistry& registry);

}  // namespace AccountsModules

}  // namespace talvo
