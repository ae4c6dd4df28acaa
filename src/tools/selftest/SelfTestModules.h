#pragma once

namespace talvo {

class ModuleRegistry;

namespace SelfTestModules {

/// Adds what self-tests are made of: the test object, its helpers, the runner, and the parts of the
/// app that they try.
void addTo(ModuleRegistry& registry);
/// The greatest of these parts: a library.
void addLibraryTo(ModuleRegistry& registry);

}  // namespace SelfTestModules

}  // namespace talvo
