#include "models/TalZuBackground.h"

#include "catalog/ZuCatSyncStatus.h"
#include "import/ImportMessages.h"
#include "models/Combine.h"
#include "models/TalZuImportService.h"
#include "runtime/HxZString.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using HxZString::fromZString;

struct Work {
  Value reachability, stopsOnCellular;
  bool isUploading, isDownloading, isImporting;
};
Table backgroundOf(const Work& now) {
  const bool mayRun = now.stopsOnCellular != true || now.reachability != "wwan";
  const bool isImporting = mayRun && now.isImporting;
  const bool isUploading = mayRun && now.isUploading;
  const bool isDownloading = mayRun && now.isDownloading;
  Table shown{{"running", isImporting || isUploading || isDownloading},
              {"disableIdleTimer", isImporting || isUploading}};
  if (isImporting) {
    shown.set(
        "unfinishedMessage",
        fromZString(
            "$$$/BackgroundTask/UnfinishedTask/Import=Your import was interrupted. Open Talvo to finish importing."));
  } else if (isUploading) {
    shown.set(
        "unfinishedMessage",
        fromZString(
            "$$$/BackgroundTask/Upload/Unfinished=Your upload was interrupted. Open Talvo to finish uploading."));
  } else if (isDownloading) {
    shown.set(
        "unfinishedMessage",
        fromZString(
            "$$$/BackgroundTask/UnfinishedTask/Download=Library download was interrupted. Open Talvo to finish downloading."));
  }
  return shown;
}

}  // namespace

Behavior<bool> TalZuBackground::isImportingB() {
  return TalZuImportService::importWorker()
      .requestB(ImportMessages::progressB())
      ->closingMapB([](const Value& progress) { return progress.isTable(); });
}

Ref<HxModel> TalZuBackground::makeBackgroundModel(Catalog& catalog) {
  return make<HxModel>(
      combineB(&backgroundOf,
               {{&Work::reachability, catalog.zuHostIsReachableB()->relayB()},
                {&Work::stopsOnCellular, LkPrefs::prefB("backgroundUpload_dontUseCellularData")},
                {&Work::isUploading, ZuCatSyncStatus::isUploadingToZuB(catalog)},
                {&Work::isDownloading, ZuCatSyncStatus::isDownloadingFromZuB(catalog)},
                {&Work::isImporting, isImportingB()}}));
}

}  // namespace talvo
