#pragma once

// A self-test for developers: whether the project files with which the Windows app is built take in
// all module files. On a Mac, where the app's build folder has them all; elsewhere it has no tests.

namespace talvo {

class ModuleRegistry;

namespace WinRTProjectTest {

void addTo(ModuleRegistry& registry);

}  // namespace WinRTProjectTest

}  // namespace talvo
