#include "import/ImportSteps.h"

#include "catalog/ZuCatAlbums.h"
#include "core/HxTimer.h"
#include "import/HxImport.h"
#include "import/ImportDuplicates.h"
#include "media/LkAssetsLibraryImportService.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using Run = std::shared_ptr<LkImportStats::Run>;

/// Starts an asynchronous step, and records how long it takes.
template <class F>
auto timed(const Run& run, const char* name, F step) {
  const double start = HxTimer::now();
  return step()->observeP([run, name, start](const Outcome&) { run->endStep(name, start); });
}

/// Runs a synchronous step, and records how long it takes.
template <class F>
void timedNow(const Run& run, const char* name, F step) {
  const double start = HxTimer::now();
  step();
  run->endStep(name, start);
}

ZuCatImport::NewPhoto newPhotoOf(const ImportItem& item, const Table& analysis) {
  auto blob = [&](const char* key) { return Ref<DataBlob>(analysis[key].as<DataBlob>()); };
  return {.imageInfo = HxImport::convertAnalysisInfo(item, analysis),
          .thumbData = blob("thumbData"),
          .previewData = blob("previewData"),
          .thumbnail2xData = blob("thumbnail2xData"),
          .proxyData = blob("proxyData"),
          .originalData = blob("originalData"),
          .originalPath = item.filePath,
          .alreadyCopiedPath = analysis["alreadyCopiedPath"].textOrEmpty(),
          .isAutoImported = item.isAutoImported,
          .isKnownToBeNew = true};
}

/// Whether another program was still writing the file when it was read. Then only its beginning is
/// known.
bool hasGrown(const ImportItem& item, const Table& analysis) try {
  if (item.originalData || item.source().empty()) return false;
  const auto now = LkFileUtils::fileAttributesAtPath(
      item.assetUrl.empty() ? item.filePath
                            : LkAssetsLibraryImportService::fileOf(item.assetUrl)[0].toText());
  return now && static_cast<double>(now->fileSize) > analysis["fileSize"].number();
} catch (const Error&) {
  return false;  // the memory card has been removed, but the file was read before
}

/// Puts the asset into the item's album.
Running<Table> addToAlbumP(Catalog& catalog, const ImportItem& item, const std::string& assetId) {
  return ZuCatAlbums::addAssetsToAlbumP(catalog, item.albumId, Table::list({assetId}));
}

/// Deletes the file in which CameraShots.h keeps the item. Call this once the catalog has the
/// photo.
void deleteKept(const ImportItem& item) {
  if (!item.keptPath.empty()) (void)LkFileUtils::remove(item.keptPath);
}

AnyPromise importP(Catalog& catalog, ImportItem item, Promise<Table> reading, Run run) {
  const Table analysis = co_await timed(run, "analyzeAssetP", [&] { return reading; });
  if (hasGrown(item, analysis)) {
    if (const Value& copy = analysis["alreadyCopiedPath"]; copy.isText())
      (void)LkFileUtils::remove(copy.toText());
    co_return Outcome::error("The file is still being written");
  }
  timedNow(run, "verify file size", [&] {
    const Value& bytes = analysis["fileSize"];
    const Value& width = analysis["PixelWidth"];
    const Value& height = analysis["PixelHeight"];
    if (bytes.isNumber() && width.isNumber() && height.isNumber())
      run->addSize(bytes.number(), width.number() * height.number());
  });
  const ZuCatImport::NewPhoto photo = newPhotoOf(item, analysis);
  const auto [known, status] = co_await timed(run, "filterDuplicates", [&] {
    return ImportDuplicates::findP(catalog, item, analysis["sha256Hash"].text());
  });
  if (known.isText()) {
    const bool isOriginalLost = status == "originalLost";
    co_await ImportDuplicates::restoreOrDiscardP(catalog, item, photo, known.toText(),
                                                 isOriginalLost);
    deleteKept(item);
    if (isOriginalLost) co_return Outcome("recovered", Values{known});
    if (item.albumId.empty()) co_return Outcome::error("duplicate", known);
    co_await timed(run, "addDuplicatesToAlbum",
                   [&] { return addToAlbumP(catalog, item, known.toText()); });
    co_return Outcome::error("duplicateAddedToAlbum");
  }
  const std::string id =
      co_await timed(run, "addPhoto", [&] { return ZuCatImport::addPhotoP(catalog, photo); });
  deleteKept(item);
  if (!item.prefToSetForAssetAdd.empty())
    timedNow(run, "setPrefForAsset", [&] { LkPrefs::set(item.prefToSetForAssetAdd, id); });
  if (!item.albumId.empty())
    co_await timed(run, "addToAlbum", [&] { return addToAlbumP(catalog, item, id); });
  co_return Outcome::data(id);
}

}  // namespace

AnyPromise ImportSteps::importItemP(Catalog& catalog, ImportItem item, Promise<Table> reading,
                                    Run run) {
  const Outcome outcome = co_await settled(importP(catalog, item, reading, run));
  // On a full disk nothing can be looked up, which isn't the photo's fault.
  if (outcome.isError() && !outcome.message().starts_with("duplicate")) {
    const Outcome space = co_await settled(ZuCatImport::checkSpaceP(catalog));
    if (space.message() == "LowDiskSpace") co_return space;
  }
  co_return outcome;
}

}  // namespace talvo
