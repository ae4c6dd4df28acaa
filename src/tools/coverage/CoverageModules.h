#pragma once

namespace talvo {

class ModuleRegistry;

namespace CoverageModules {

/// Adds what `scripts/coverage` calls, and lets every thread write its coverage when it's asked.
void addTo(ModuleRegistry& registry);

}  // namespace CoverageModules

}  // namespace talvo
