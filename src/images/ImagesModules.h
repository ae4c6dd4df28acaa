#pragma once

namespace talvo {

class ModuleRegistry;

namespace ImagesModules {

/// Adds what this folder has for others to find by name.
void addTo(ModuleRegistry& registry);

}  // namespace ImagesModules

}  // namespace talvo
