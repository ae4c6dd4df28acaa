#pragma once

namespace talvo {

class ModuleRegistry;

namespace DocStoreModules {

/// Registers the modules of this folder that are looked up by name.
void addTo(ModuleRegistry& registry);

}  // namespace DocStoreModules

}  // namespace talvo
