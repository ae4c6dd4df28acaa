#pragma once

namespace talvo {

class ModuleRegistry;

namespace CoverageModules {

/// Registers the modules that `scripts/coverage` calls. From then on, each new thread also writes
/// its coverage on request (SetupCoverage::addTo).
void addTo(ModuleRegistry& registry);

}  // namespace CoverageModules

}  // namespace talvo
