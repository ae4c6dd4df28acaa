#pragma once

namespace talvo {

class ModuleRegistry;

namespace DocStoreModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace DocStoreModules

}  // namespace talvo
