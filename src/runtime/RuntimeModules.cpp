#include "runtime/RuntimeModules.h"

#include "runtime/HxAnalyticsServiceImp.h"
#include "runtime/HxDiagnosticLogImp.h"
#include "runtime/LkDataCache.h"

namespace talvo {

void RuntimeModules::addTo(ModuleRegistry& registry) {
  HxDiagnosticLogImp::addTo(registry);
  HxAnalyticsServiceImp::addTo(registry);
  LkDataCache::addWorkersTo(registry);
}

}  // namespace talvo
