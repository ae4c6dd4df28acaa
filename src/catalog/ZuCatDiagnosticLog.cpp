/*
 * Builds the section that describes one open catalog in a diagnostic report. A provider registered
 * for the catalog runs whenever a report is made; it waits for the catalog's name, collects the
 * section and adds it to the log itself. The section mixes plain values with promises and
 * behaviours, which are handed over without being awaited here.
 */
#include "catalog/ZuCatDiagnosticLog.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatCatalog.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatConflicts.h"
#include "catalog/ZuCatErrors.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatSelection.h"
#include "catalog/ZuCatSyncStatus.h"
#include "catalog/ZuCatUsers.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

// Turns "a\nb" into a list of two entries, so that each line stands on its own in the report.
Table linesOf(const std::string& text) {
  Table lines;
  for (const std::string& line : LkStringUtils::split(text, "\n")) lines.append(line);
  return lines;
}

// Only the name has to be known beforehand, because the title is made from it. Everything else
// that takes time goes into the body as a promise or behaviour, so a slow answer doesn't hold up
// the building of the section.
LogSection sectionOf(Catalog& catalog, const Value& name) {
  Table body{{"catalogUrls", Table{{"baseServerUrl", ZuCatalogUrls::baseServerUrl()},
                                   {"baseAdminServerUrl", ZuCatalogUrls::baseAdminServerUrl()},
                                   {"catalogsUrl", ZuCatalogUrls::catalogsUrl()}}},
             {"catalogId", catalog.getCatalogId()},
             {"zuUserId", catalog.zuUserId()},
             {"catalogName", name},
             {"catalogInfo", ZuCatUsers::catalogInfoP(catalog)},
             {"catalogOwnerId", ZuCatUsers::catalogOwnerIdP(catalog)},
             {"catalogOwnerInfo", ZuCatUsers::catalogOwnerUserP(catalog)->mapDataP(
                                      [](Ref<ZuUser> owner) { return owner->userInfoP(); })},
             {"canAccess", ZuCatCatalog::canAccessB(catalog)},
             {"catalogUsers", ZuCatUsers::catalogUsersP(catalog)},
             {"originalsFolderDocuments", catalog.originalsFolderDocuments()},
             {"originalsFolderCaches", catalog.originalsFolderCaches()},
             {"assetCount", ZuCatCollections::getAssetCountB(catalog)},
             {"hasCompletedInitialSync", ZuCatSyncStatus::hasCompletedInitialSyncB(catalog)},
             {"hasDownloadedSuccessfully",
              ZuCatHelperFns::hasDownloadedSuccessfullyB(catalog.getCatalogId())},
             {"uploadError", ZuCatErrors::raw_uploadErrorB(catalog)},
             {"downloadError", ZuCatErrors::raw_downloadErrorB(catalog)},
             {"syncEnabled", ZuCatSyncStatus::syncEnabledB(catalog)},
             {"photosWithConflict", ZuCatConflicts::countOfPhotosWithConflictsB(catalog)},
             {"selectedPhotoIds", ZuCatSelection::getSelectedPhotosP(catalog)},
             {"selectedPhotosCount", ZuCatSelection::selectedPhotosCountP(catalog)},
             {"albumNamesSorted", ZuCatAlbums::albumsDateSortedB(catalog)},
             {"smartAlbums", ZuCatAlbums::smartAlbumsB(catalog)},
             {"nPhotosAdded", catalog.photosAdded()},
             {"recentReachabilityStatusUpdates", catalog.zuHostReachabilityLog()}};
  // The entry is there only if something has disabled syncing.
  if (const std::string from = ZuCatSyncStatus::syncDisabledBy(catalog); !from.empty())
    body.set("syncDisabledBy", linesOf(from));
  // The id is made from the catalog's id, so two open catalogs with the same name still get
  // separate sections.
  return {.name = "Catalog: " + name.toText(),  // escaped by the report
          .id = "ZuCatalogService-" + catalog.getCatalogId(),
          .weight = 200,
          .body = body};
}

Promise<void> addSectionP(Catalog& catalog) {
  const Behavior<Value> known = catalog.nameB();
  // The name may not be text at first. Such values are passed over, and the section waits for the
  // first one that is.
  const Value name = co_await LkReactivePromiseBridge::behaviorToPromise(
      known, [](Value name) { return name.isText(); });
  HxDiagnosticLog::addSectionToLog(sectionOf(catalog, name));
}

}  // namespace

void ZuCatDiagnosticLog::sendDiagnosticLogData(Catalog& catalog) {
  // Runs the promise to its end before returning, so the section is in the log by the time the
  // provider below is done.
  addSectionP(catalog)->runUntilDone();
}

void ZuCatDiagnosticLog::addToReports(Catalog& catalog) {
  // The address of the catalog identifies the provider, and the function keeps a reference to it,
  // so the catalog has to exist for as long as the provider is registered.
  HxDiagnosticLog::addLogProvider(&catalog, [&catalog]() -> std::optional<LogSection> {
    sendDiagnosticLogData(catalog);
    // The section has already been added, so there is none left to hand back.
    return std::nullopt;
  });
}

}  // namespace talvo
