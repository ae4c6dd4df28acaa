#pragma once

namespace talvo {

class ModuleRegistry;

namespace NetModules {

/// Registers the modules of this folder that are looked up by name.
void addTo(ModuleRegistry& registry);

}  // namespace NetModules

}  // namespace talvo
