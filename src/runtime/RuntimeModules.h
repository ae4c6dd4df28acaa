#pragma once

namespace talvo {

class ModuleRegistry;

namespace RuntimeModules {

/// Registers the modules of this folder, which others load by name.
void addTo(ModuleRegistry& registry);

}  // namespace RuntimeModules

}  // namespace talvo
