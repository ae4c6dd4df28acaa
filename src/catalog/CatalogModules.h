#pragma once

namespace talvo {

class ModuleRegistry;

namespace CatalogModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace CatalogModules

}  // namespace talvo
