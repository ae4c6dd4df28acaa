#pragma once

namespace talvo {

class ModuleRegistry;

namespace CatalogModules {

/// Registers the modules and the worker of this folder.
void addTo(ModuleRegistry& registry);

}  // namespace CatalogModules

}  // namespace talvo
