#include "models/Models.h"

#include "core/ModuleRegistry.h"
#include "bridge/HxModels.h"
#include "models/TalDiagnosticLog.h"

namespace talvo::Models {

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) { HxModels::serveModels(); });
  registry.add("TalDiagnosticLog", [](Module& module) {
    module.functions.emplace("diagnosticModel",
                             Function([] { return Value(TalDiagnosticLog::diagnosticModel()); }));
  });
}

std::span<const Description> list() {
  static constexpr Description kModels[] = {
      {"TalDiagnosticLog.diagnosticModel",
       "the diagnostic report; event generateDiagnosticLog makes it"},
  };
  return kModels;
}

}  // namespace talvo::Models
