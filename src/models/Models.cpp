#include "models/Models.h"

#include "bridge/HxModels.h"
#include "bridge/PendingErrors.h"
#include "core/ModuleRegistry.h"
#include "models/DwLibrary.h"
#include "models/TalAnalytics.h"
#include "models/TalDiagnosticLog.h"
#include "models/TalEpochModel.h"
#include "models/TalLibraryService.h"
#include "models/TalLoginService.h"
#include "models/TalZuAccountService.h"

namespace talvo::Models {

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxModels::serveModels(list());
    PendingErrors::installErrorsMessageHandlers();  // a host may move TalvoErrors here
  });
  PendingErrors::addWorkersTo(registry);
}

std::vector<ModelMaker> list() {
  return {
      {"TalAnalytics.makeAnalyticsModel", "whether the user lets the makers know how it is used",
       TalAnalytics::makeAnalyticsModel},
      {"TalDiagnosticLog.diagnosticModel",
       "a report on the running program, for those who help its users",
       TalDiagnosticLog::diagnosticModel},
      {"TalEpochModel.makeEpochModel", "for the host: when pictures may go on loading",
       TalEpochModel::makeEpochModel},
      {"TalErrors.pendingErrorsModel", "what failed, until it is dismissed",
       TalErrors::pendingErrorsModel},
      {"TalLibraryService.makeCatalogModel(libraryId)", "a library, with all its screens",
       TalLibraryService::makeCatalogModel},
      {"TalLoginService.model", "where people sign in", TalLoginService::model},
      {"TalvoErrors.pendingErrorsModel",
       "what failed on the newer album screens, until it is dismissed",
       TalvoErrors::pendingErrorsModel},
      {"TalvoModels.makeLibraryModel(libraryId)", "a library for the newer album screens",
       DwLibrary::makeLibraryModel},
      {"TalZuAccountService.appStateModel", "who is signed in", TalZuAccountService::appStateModel},
      {"TalZuAccountService.libraryListModel", "the user's libraries, and invitations",
       TalZuAccountService::libraryListModel},
  };
}

}  // namespace talvo::Models
