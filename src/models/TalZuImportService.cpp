#include "models/TalZuImportService.h"

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatSyncStatus.h"
#include "import/ImportMessages.h"
#include "models/TalAlbumsModel.h"
#include "models/TalAutoImport.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using HxZString::fromZString;

struct Client final : ModuleState {
  void releaseObjects() override {
    if (auto open = std::exchange(worker, nullptr)) open->close();
  }
  Ref<HxWorkerThread> worker = make<HxWorkerThread>(ImportMessages::kWorker);
};

int countOf(const Value& record, const char* field) {
  const Value count = record.tableOrEmpty()[field];
  return count.isNumber() ? static_cast<int>(count.number()) : 0;
}

std::string uploadSentence(int count) {
  if (count == 0) return "";
  if (count == 1)
    return fromZString("$$$/ImportCompleteSuccessSingular=Now uploading 1 new photo.");
  return fromZString("$$$/ImportCompleteSuccessPlural=Now uploading ^1 new photos.", count);
}

std::string skipSentence(int duplicates, int invalid) {
  if (invalid == 0) {
    if (duplicates == 0) return "";
    return duplicates == 1
               ? fromZString("$$$/ImportCompleteDuplicatesSingular=1 file was a duplicate.")
               : fromZString("$$$/ImportCompleteDuplicatesPlural=^1 files were duplicates.",
                             duplicates);
  }
  if (duplicates == 0)
    return invalid == 1
               ? fromZString(
                     "$$$/ImportCompleteIncompatibleSingular=1 file was invalid and was skipped.")
               : fromZString(
                     "$$$/ImportCompleteIncompatiblePlural=^1 files were invalid and were skipped.",
                     invalid);
  if (duplicates == 1 && invalid == 1)
    return fromZString(
        "$$$/ImportCompleteIncompatibleSingularDupsSingular=1 file was a duplicate, and 1 file that was invalid was skipped.");
  if (duplicates == 1)
    return fromZString(
        "$$$/ImportCompleteIncompatiblePluralDupsSingular=1 file was a duplicate, and ^1 files that were invalid were skipped.",
        invalid);
  if (invalid == 1)
    return fromZString(
        "$$$/ImportCompleteIncompatibleSingularDupsPlural=^1 files were duplicates, and 1 file that was invalid was skipped.",
        duplicates);
  return fromZString(
      "$$$/ImportCompleteIncompatiblePluralDupsPlural=^1 files were duplicates, and ^2 files that were invalid were skipped.",
      duplicates, invalid);
}

/// Tells the user about an import that has stopped early or skipped files.
void report(std::string_view status, const Value& counts) {
  if (status == "failedLowDiskSpace")
    TalErrors::post(
        {.title =
             fromZString("$$$/Tumblevane/ImportStoppedLowDiskSpace/Title=Not enough local storage"),
         .message = fromZString(
             "$$$/Tumblevane/ImportStoppedLowDiskSpace/Message=The import was stopped because there is not enough storage available for Talvo on this device.  Please free up space and try again.")});
  if (status != "complete") return;
  // `reportSkippedFilesB` tells the user about those that should be imported again.
  const int invalid = countOf(counts, "error") - countOf(counts, "repeatable");
  const std::string skipped = skipSentence(countOf(counts, "duplicate"), invalid);
  if (skipped.empty()) return;
  const std::string uploading = uploadSentence(countOf(counts, "success"));
  TalErrors::post({.title = fromZString("$$$/Tumblevane/ImportComplete/Title=Skipped Photos"),
                   .message = uploading + (uploading.empty() ? "" : " ") + skipped});
}

Table statusOf(const Value& progress) {
  const int total = countOf(progress, "totalQueueEntries");
  if (total == 0) return {};
  const int processed = countOf(progress, "processedQueueEntries");
  return {{"importStatusString",
           fromZString("$$$/Status/Bar/ImportStatus/Progress=^1 of ^2", processed, total)},
          {"importProgress", static_cast<double>(processed) / total}};
}

}  // namespace

HxWorkerThread& TalZuImportService::importWorker() {
  return *Universe::current().state<Client>().worker;
}

void TalZuImportService::startAutoImportIfPossible(Catalog& catalog) {
  if (catalog.hasBeenOrWillBeClosed()) return;
  // A new phone often has photos that another device has imported. Until the first sync has brought
  // all photos of the library, it would import them again.
  LkReactivePromiseBridge::behaviorToPromise(ZuCatSyncStatus::hasEverSyncedB(catalog),
                                             [](bool hasSynced) { return hasSynced; })
      ->whenResolvedDo([&catalog](const Outcome& outcome) {
        if (outcome.isData())
          TalAutoImport::startAutoImportIfPossible(catalog.zuUserId(), catalog.getCatalogId(),
                                                   importWorker());
      })
      ->attachTo(&catalog);
}

void TalZuImportService::cancelImports(const std::string& catalogId) {
  importWorker().requestP(ImportMessages::cancelAllImportRequests(catalogId))->runUntilDone();
}

Behavior<Value> TalZuImportService::reportSkippedFilesB(const std::string& userId) {
  (void)importWorker();  // when it starts, it finds out whether the app was killed during an import
  const std::string key = ImportMessages::skippedFilesKey(userId);
  return LkPrefs::prefB(key)->onDataB([key](const Value& now) {
    if (!now.isNumber()) return;
    // Another thread may report them, too.
    const Value skipped = LkPrefs::take(key);
    if (!skipped.isNumber()) return;
    const int count = static_cast<int>(skipped.number());
    TalErrors::post(
        {.title = fromZString("$$$/Tumblevane/ImportStoppedEarly/Title=Import Not Finished"),
         .message =
             count == 1
                 ? fromZString(
                       "$$$/Tumblevane/ImportStoppedEarly/Singular=1 file was not imported. Please import it again.")
                 : fromZString(
                       "$$$/Tumblevane/ImportStoppedEarly/Plural=^1 files were not imported. Please import them again.",
                       count)});
  });
}

Ref<HxModel> TalZuImportService::makeImportModel(const Ref<Catalog>& catalog) {
  auto model = make<HxModel>(LkReactive::constantB({Table()}));
  model->onEvent("startImport(assetUrls, albumId)",
                 "imports photos of the phone, and adds them to the album if one is given",
                 [catalog](const Table& urls, std::optional<std::string> albumId) {
                   return importWorker().requestP(ImportMessages::importAssets(
                       catalog->getCatalogId(), catalog->zuUserId(), urls, {}, albumId));
                 });
  model->onEvent("addToAlbum(albumId, assetIds)", "adds photos to an album",
                 [catalog](std::string_view albumId, const Table& ids) {
                   return TalAlbumsModel::addToAlbumP(catalog, albumId, ids);
                 });
  model->onEvent("memoryWarning", "frees memory by emptying the caches", [] {
    // Caches keep objects for two generations after their last use.
    for (int i = 0; i < 3; i++) Universe::current().endGeneration();
  });
  return model;
}

Behavior<Table> TalZuImportService::importStatusB() {
  return importWorker().requestB(ImportMessages::progressB())->closingMapB(&statusOf);
}

Ref<HxModel> TalZuImportService::makeImportStatusModel() {
  auto model = make<HxModel>(importStatusB());
  model->onEvent("cancelImport", "cancels all imports", [] {
    return importWorker().requestP(ImportMessages::cancelAllImportRequests({}));
  });
  model->onEvent("watchForAndReportImportErrors",
                 "shows the user an error if an import skips files", [shown = Weak(model.get())] {
                   Event posts = importWorker().requestE(ImportMessages::getStatusCallback());
                   shown.lock()->addCloseAction([posts] { posts->close(); });
                   posts->onDataE([](std::string_view status, const Value&, const Value& record) {
                     report(status, record);
                   });
                 });
  return model;
}

}  // namespace talvo
