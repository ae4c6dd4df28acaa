#pragma once

namespace talvo {

class ModuleRegistry;

namespace SyncModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace SyncModules

}  // namespace talvo
