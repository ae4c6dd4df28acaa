#include "models/TalAutoImport.h"

#include "core/LkLogging.h"
#include "import/ImportMessages.h"

namespace talvo {

void TalAutoImport::startAutoImportIfPossible(std::string_view userId, std::string_view catalogId,
                                              HxWorkerThread& importWorker) {
  Log& log = LkLogging::log("TalAutoImport");
  const auto chosen = getAutoImportCatalogForUser(userId);
  if (chosen != catalogId)
    return log.debug(
        "startAutoImport: current catalog %s does not match auto-import catalog %s, aborting",
        catalogId, chosen);
  log.debug("startAutoImport: current catalog matches auto-import catalog, starting import: %s",
            catalogId);
  importWorker.requestP(ImportMessages::autoImport(std::string(catalogId), std::string(userId)))
      ->runUntilDone();
}

}  // namespace talvo
