#pragma once

// The worker of runtime/diagnostics/HxAnalyticsService.h. What it knows of the device and the app
// goes with every page view. Until it is initialised it ignores what it is sent.

#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace HxAnalyticsServiceImp {

void addTo(ModuleRegistry& registry);

// What it can be asked; HxAnalyticsService.h says more.
inline constexpr Ask<void(Table options)> init{"init"};
inline constexpr Ask<void(Table record)> send{"send"};
inline constexpr Ask<void(Value enable)> enableTracking{"enableTracking"};
inline constexpr Ask<void(std::string_view key, Value value)> storeAppStateData{
    "storeAppStateData"};

}  // namespace HxAnalyticsServiceImp

}  // namespace talvo
