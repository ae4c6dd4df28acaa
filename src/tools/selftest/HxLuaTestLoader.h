#pragma once

// The worker that runs the tests of one module. HxLuaTestRunner creates it with the module's name
// as argument, and sends it these requests.

#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace HxLuaTestLoader {

inline constexpr const char* kWorker = "HxLuaTestLoader";

using Folder = std::optional<std::string>;  // where to write coverage, if it is collected

inline constexpr Ask<Table()> listTests{"listTests"};
inline constexpr Ask<void()> setUp{"setUp"};
inline constexpr Ask<std::string(std::string_view test, Folder coverage)> runTest{"runTest"};
inline constexpr Ask<void(Folder coverage)> tearDown{"tearDown"};

void addTo(ModuleRegistry& registry);

}  // namespace HxLuaTestLoader

}  // namespace talvo
