#pragma once

namespace talvo {

class ModuleRegistry;

namespace MediaModules {

/// Registers the modules of this folder, which others load by name.
void addTo(ModuleRegistry& registry);

}  // namespace MediaModules

}  // namespace talvo
