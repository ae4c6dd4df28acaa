#pragma once

namespace talvo {

class ModuleRegistry;

namespace ImportModules {

/// Registers the modules of this folder, which others load by name.
void addTo(ModuleRegistry& registry);

}  // namespace ImportModules

}  // namespace talvo
