#include "runtime/RuntimeModules.h"

#include "core/ModuleRegistry.h"
#include "runtime/HxAnalyticsServiceImp.h"
#include "runtime/HxDiagnosticLog.h"
#include "runtime/HxDiagnosticLogImp.h"
#include "runtime/HxLeakCheck.h"
#include "runtime/LkDataCache.h"

namespace talvo {

void RuntimeModules::addTo(ModuleRegistry& registry) {
  HxDiagnosticLogImp::addTo(registry);
  HxAnalyticsServiceImp::addTo(registry);
  LkDataCache::addWorkersTo(registry);
  registry.addToThreads(HxDiagnosticLog::takePart);
  registry.addToThreads(HxLeakCheck::takePart);
}

}  // namespace talvo
