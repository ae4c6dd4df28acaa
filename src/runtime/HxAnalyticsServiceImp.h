#pragma once

// The worker of runtime/HxAnalyticsService.h. What it knows of the device and the app goes with
// every page view. Until it is initialised it ignores what it is sent.

namespace talvo {

class ModuleRegistry;

namespace HxAnalyticsServiceImp {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
