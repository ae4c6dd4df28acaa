#include "import/ImportSteps.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "documents/AssetFields.h"
#include "import/HxImport.h"
#include "import/ZuCatImport.h"
#include "media/OriginalFiles.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using Run = std::shared_ptr<LkImportStats::Run>;

/// Does a step, and notes how long it took.
template <class F>
auto timed(const Run& run, const char* name, F step) {
  const double start = LkDate::timeNowForAnimation();
  return step()->observeP([run, name, start](const Outcome&) { run->endStep(name, start); });
}

/// The same for one that doesn't wait.
template <class F>
void timedNow(const Run& run, const char* name, F step) {
  const double start = LkDate::timeNowForAnimation();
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
          .alreadyCopiedPath =
              analysis["alreadyCopiedPath"].isText() ? analysis["alreadyCopiedPath"].toText() : "",
          .isAutoImported = item.isAutoImported,
          .isKnownToBeNew = true};
}

Promise<Value, Value> findDuplicateP(Catalog& catalog, const ImportItem& item,
                                     std::string_view sha256) {
  return item.isAutoImported ? ZuCatImport::hasAutoImportedPhotoWithSha256P(catalog, sha256)
                             : ZuCatImport::hasPhotoBySha256P(catalog, sha256);
}

/// Whether neither the service nor this device has the photo's original. Another device may have
/// it, or nobody.
Promise<bool> lacksOriginalP(Catalog& catalog, std::string photoId) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  co_return Document::changeCounter.in(photo) && !AssetFields::masterLink.href.in(photo) &&
      !existingFileOf(photo, kBaseOriginal);
}

/// What becomes of an item that the catalog has.
AnyPromise settleDuplicateP(Catalog& catalog, ImportItem item, Table analysis, std::string known,
                            bool isOriginalLost, Run run) {
  // Who imports a photo may delete it elsewhere then. (A phone's library keeps its own.)
  if (isOriginalLost || (!item.isAutoImported && co_await lacksOriginalP(catalog, known))) {
    co_await ZuCatImport::restoreOriginalP(catalog, known, newPhotoOf(item, analysis));
    if (isOriginalLost) co_return Outcome("recovered", Values{known});
  } else if (analysis["alreadyCopiedPath"].isText()) {
    (void)LkFileUtils::remove(analysis["alreadyCopiedPath"].toText());
  }
  // The next automatic import needn't look at it.
  if (item.isAutoImported) ZuCatImport::recordAutoImportUrl(catalog, item.source());
  if (item.albumId.empty()) co_return Outcome::error("duplicate", known);
  co_await timed(run, "addDuplicatesToAlbum", [&] {
    return ZuCatAlbums::addAssetsToAlbumP(catalog, item.albumId, Table::list({known}));
  });
  co_return Outcome::error("duplicateAddedToAlbum");
}

AnyPromise importP(Catalog& catalog, ImportItem item, Promise<Table> reading, Run run) {
  const Table analysis = co_await timed(run, "analyzeAssetP", [&] { return reading; });
  timedNow(run, "verify file size", [&] {
    const Value& bytes = analysis["fileSize"];
    const Value& width = analysis["PixelWidth"];
    const Value& height = analysis["PixelHeight"];
    if (bytes.isNumber() && width.isNumber() && height.isNumber())
      run->addSize(bytes.number(), width.number() * height.number());
  });
  ZuCatImport::NewPhoto photo = newPhotoOf(item, analysis);
  // The index is brought up to date for both questions at once.
  photo.place = ZuCatImport::placeP(catalog, photo.imageInfo);
  const auto [known, status] = co_await timed(run, "filterDuplicates", [&] {
    return findDuplicateP(catalog, item, analysis["sha256Hash"].text());
  });
  if (known.isText())
    co_return settleDuplicateP(catalog, item, analysis, known.toText(), status == "originalLost",
                               run);
  const std::string id =
      co_await timed(run, "addPhoto", [&] { return ZuCatImport::addPhotoP(catalog, photo); });
  if (!item.prefToSetForAssetAdd.empty())
    timedNow(run, "setPrefForAsset", [&] { LkPrefs::set(item.prefToSetForAssetAdd, id); });
  if (!item.albumId.empty())
    co_await timed(run, "addToAlbum", [&] {
      return ZuCatAlbums::addAssetsToAlbumP(catalog, item.albumId, Table::list({id}));
    });
  co_return Outcome::data(id);
}

/// Deletes the copy of a shot (CameraShots.h) once the catalog has the photo, also when that
/// couldn't go into its album.
Promise<void> dropKeptP(Catalog& catalog, ImportItem item, Promise<Table> reading) {
  const Table analysis = co_await reading;
  const auto [known, status] =
      co_await findDuplicateP(catalog, item, analysis["sha256Hash"].text());
  if (known.isText() && !co_await lacksOriginalP(catalog, known.toText()))
    co_await LkFileUtils::remove(item.keptPath);
}

}  // namespace

AnyPromise ImportSteps::importItemP(Catalog& catalog, ImportItem item, Promise<Table> reading,
                                    Run run) {
  const Outcome outcome = co_await settled(importP(catalog, item, reading, run));
  // After a failure the copy stays, and is imported once more.
  if (!item.keptPath.empty()) (void)co_await settled(dropKeptP(catalog, item, reading));
  // On a full disk nothing can be looked up, which isn't the photo's fault.
  if (outcome.isError() && !outcome.message().starts_with("duplicate")) {
    const Outcome space = co_await settled(ZuCatImport::checkSpaceP(catalog));
    if (space.message() == "LowDiskSpace") co_return space;
  }
  co_return outcome;
}

}  // namespace talvo
