#include "models/TalAutoImport.h"

#include "core/LkLogging.h"
#include "import/ImportMessages.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

std::string keyFor(std::string_view userId) { return "AutoImportCatalogId" + std::string(userId); }

}  // namespace

void TalAutoImport::setAutoImportCatalogForUser(std::string_view userId,
                                                const std::optional<std::string>& id) {
  LkPrefs::set(keyFor(userId), id);
}

std::optional<std::string> TalAutoImport::getAutoImportCatalogForUser(std::string_view userId) {
  const Value id = LkPrefs::get(keyFor(userId));
  return id.isText() ? std::optional(id.toText()) : std::nullopt;
}

Behavior<Value> TalAutoImport::getAutoImportCatalogForUserB(std::string_view userId) {
  return LkPrefs::prefB(keyFor(userId));
}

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
