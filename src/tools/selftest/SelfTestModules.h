#pragma once

namespace talvo {

class ModuleRegistry;

namespace SelfTestModules {

/// Registers the modules for self-tests: the test object, its helpers, and the runner.
void addTo(ModuleRegistry& registry);

}  // namespace SelfTestModules

}  // namespace talvo
