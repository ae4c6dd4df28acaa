#include "runtime/RuntimeModules.h"

#include "core/ModuleRegistry.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/diagnostics/HxAnalyticsServiceImp.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/diagnostics/HxDiagnosticLogImp.h"
#include "runtime/diagnostics/HxLeakCheck.h"

namespace talvo {

void RuntimeModules::addTo(ModuleRegistry& registry) {
  HxDiagnosticLogImp::addTo(registry);
  HxAnalyticsServiceImp::addTo(registry);
  LkDataCache::addWorkersTo(registry);
  registry.onThreadStart(HxDiagnosticLog::answerRequests);
  registry.onThreadStart(HxLeakCheck::answerRequests);
}

}  // namespace talvo
