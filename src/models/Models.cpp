#include "models/Models.h"

#include "bridge/HxModels.h"
#include "core/ModuleRegistry.h"
#include "models/TalDiagnosticLog.h"

namespace talvo::Models {

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) { HxModels::serveModels(list()); });
}

std::vector<ModelMaker> list() {
  return {
      {"TalDiagnosticLog.diagnosticModel",
       "a report on the running program, for those who help its users",
       TalDiagnosticLog::diagnosticModel},
  };
}

}  // namespace talvo::Models
