#pragma once

namespace talvo {

class ModuleRegistry;

namespace SyncModules {

/// Registers the modules of this folder, which others load by name.
void addTo(ModuleRegistry& registry);

}  // namespace SyncModules

}  // namespace talvo
