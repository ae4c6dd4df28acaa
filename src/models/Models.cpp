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
      {"TalAnalytics.makeAnalyticsModel", "whether to ask the user if usage data may be sent",
       TalAnalytics::makeAnalyticsModel},
      {"TalDiagnosticLog.diagnosticModel",
       "a diagnostic report on the running program, for support",
       TalDiagnosticLog::diagnosticModel},
      {"TalEpochModel.makeEpochModel", "lets the pictures of grids load, which wait for its events",
       TalEpochModel::makeEpochModel},
      {"TalErrors.pendingErrorsModel", "errors that the user hasn't dismissed yet",
       TalErrors::pendingErrorsModel},
      {"TalLibraryService.makeCatalogModel(libraryId)",
       "a library: its photos, albums, sharing and sync", TalLibraryService::makeCatalogModel},
      {"TalLoginService.model", "the web addresses where a sign-in starts", TalLoginService::model},
      {"TalvoErrors.pendingErrorsModel",
       "errors of the newer album screens that the user hasn't dismissed yet",
       TalvoErrors::pendingErrorsModel},
      {"TalvoModels.makeLibraryModel(libraryId)", "a library, as the newer album screens use it",
       DwLibrary::makeLibraryModel},
      {"TalZuAccountService.appStateModel", "who is signed in, and the library to open",
       TalZuAccountService::appStateModel},
      {"TalZuAccountService.libraryListModel", "the user's libraries, and invitations",
       TalZuAccountService::libraryListModel},
  };
}

}  // namespace talvo::Models
