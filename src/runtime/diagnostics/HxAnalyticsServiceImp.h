#pragma once

// The worker behind HxAnalyticsService.h. It adds facts about the device and the app to every page
// view. Until `init` has been called, it ignores all records.

#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace HxAnalyticsServiceImp {

void addTo(ModuleRegistry& registry);

// The worker's requests, which HxAnalyticsService.h describes.
inline constexpr Ask<void(Table options)> init{"init"};
inline constexpr Ask<void(Table record)> send{"send"};
inline constexpr Ask<void(Value enable)> enableTracking{"enableTracking"};
inline constexpr Ask<void(std::string_view key, Value value)> storeAppStateData{
    "storeAppStateData"};

}  // namespace HxAnalyticsServiceImp

}  // namespace talvo
