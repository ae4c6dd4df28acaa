#pragma once

namespace talvo {

class ModuleRegistry;

namespace SelfTestModules {

/// Registers the modules for self-tests: the test object, its helpers, the runner, and the parts of
/// the app that are tested.
void addTo(ModuleRegistry& registry);
/// Registers the modules with which self-tests use a library. Called by `addTo`.
void addLibraryTo(ModuleRegistry& registry);

}  // namespace SelfTestModules

}  // namespace talvo
