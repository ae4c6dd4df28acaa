#pragma once

// A self-test for developers: checks that the project files of the Windows app list all module
// files. It only has tests on a Mac, where the app's build folder has all these files.

namespace talvo {

class ModuleRegistry;

namespace WinRTProjectTest {

void addTo(ModuleRegistry& registry);

}  // namespace WinRTProjectTest

}  // namespace talvo
