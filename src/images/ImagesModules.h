#pragma once

namespace talvo {

class ModuleRegistry;

namespace ImagesModules {

/// Registers the modules of this folder, which others load by name.
void addTo(ModuleRegistry& registry);

}  // namespace ImagesModules

}  // namespace talvo
