/*
 * Takes one item through analysis and a search by hash, then either adds a photo or settles the
 * duplicate. The steps are chained promises, so each works with what the one before resolved to,
 * and they share one `Run`, which collects times and sizes. The final outcome tells what became of
 * the item: an id for a new photo, "recovered", or an error such as "duplicate".
 * `ImportQueue::report` compares with the same strings, so they have to change together.
 */
#include "import/ImportPipeline.h"

#include "catalog/ZuCatAlbums.h"
#include "import/HxImport.h"
#include "import/ZuCatImport.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using Run = std::shared_ptr<LkImportStats::Run>;

/// Does a step, and notes how long it took.
template <class F>
auto timed(const Run& run, const char* name, F step) {
  // The step ends when its promise settles, not when `step()` returns. The callback holds its own
  // pointer to the run, which therefore lives at least that long.
  const double start = LkDate::timeNowForAnimation();
  return step()->observeP([run, name, start](const Outcome&) { run->endStep(name, start); });
}

/// The same for one that doesn't wait.
template <class F>
void timedNow(const Run& run, const char* name, F step) {
  // If `step` throws, `endStep` isn't reached and no time is noted.
  const double start = LkDate::timeNowForAnimation();
  step();
  run->endStep(name, start);
}

// `isOnlyCopy` depends on whether the item itself came with bytes. The `originalData` of the photo
// is taken from the analysis instead.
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
          .isOnlyCopy = static_cast<bool>(item.originalData),
          .isAutoImported = item.isAutoImported};
}

// Resolves to the id of the known photo, which is text only if there is one, and a status.
Promise<Value, Value> findDuplicateP(Catalog& catalog, const ImportItem& item,
                                     std::string_view sha256) {
  return item.isAutoImported ? ZuCatImport::hasAutoImportedPhotoWithSha256P(catalog, sha256)
                             : ZuCatImport::hasPhotoBySha256P(catalog, sha256);
}

/// What becomes of an item that the catalog has.
Resolution settleDuplicate(Catalog& catalog, const ImportItem& item, const Table& analysis,
                           const std::string& known, bool isOriginalLost, const Run& run) {
  // This has to come before the removal below, because `newPhotoOf` passes on the path of the
  // copy.
  if (isOriginalLost)
    return ZuCatImport::restoreOriginalP(catalog, known, newPhotoOf(item, analysis))
        ->mapDataP([known] { return Outcome("recovered", Values{known}); });
  if (analysis["alreadyCopiedPath"].isText())
    (void)LkFileUtils::remove(analysis["alreadyCopiedPath"].toText());
  // The next automatic import needn't look at it.
  if (item.isAutoImported) ZuCatImport::recordAutoImportUrl(catalog, item.source());
  // Both endings are errors, as no photo was added. The queue counts both as duplicates in the
  // run, but the one added to an album as a success in its own totals.
  if (item.albumId.empty()) return Outcome::error("duplicate", known);
  auto add = [&] {
    return ZuCatAlbums::addAssetsToAlbumP(catalog, item.albumId, Table::list({known}));
  };
  return timed(run, "addDuplicatesToAlbum", add)->mapDataP([] {
    return Outcome::error("duplicateAddedToAlbum");
  });
}

AnyPromise addP(const Ref<Catalog>& catalog, const ImportItem& item, const Table& analysis,
                const Run& run) {
  // `timed` calls this before it returns, so references suffice. The continuation below runs later
  // and needs copies.
  auto add = [&] { return ZuCatImport::addPhotoP(*catalog, newPhotoOf(item, analysis)); };
  return timed(run, "addPhoto", add)->mapDataP([=](std::string id) -> Resolution {
    // Set before the album step, so a failure there doesn't prevent it.
    if (!item.prefToSetForAssetAdd.empty())
      timedNow(run, "setPrefForAsset", [&] { LkPrefs::set(item.prefToSetForAssetAdd, id); });
    if (item.albumId.empty()) return Outcome::data(id);
    auto addToAlbum = [&] {
      return ZuCatAlbums::addAssetsToAlbumP(*catalog, item.albumId, Table::list({id}));
    };
    return timed(run, "addToAlbum", addToAlbum)->mapDataP([id] { return id; });
  });
}

}  // namespace

AnyPromise ImportPipeline::importItemP(Catalog& catalog, const ImportItem& item, const Run& run) {
  auto analyze = [&] { return HxImport::analyzeAssetP(item); };
  // The `Ref` holds the catalog for the later steps; a plain `=` would capture the object behind
  // the reference by copying it.
  return timed(run, "analyzeAssetP", analyze)
      ->mapDataP([=, catalog = Ref(&catalog)](Table analysis) {
        timedNow(run, "verify file size", [&] {
          const Value& bytes = analysis["fileSize"];
          const Value& width = analysis["PixelWidth"];
          const Value& height = analysis["PixelHeight"];
          // Without all three numbers nothing is added. An image of 4000 by 3000 counts as
          // 12,000,000 pixels.
          if (bytes.isNumber() && width.isNumber() && height.isNumber())
            run->addSize(bytes.number(), width.number() * height.number());
        });
        auto filter = [&] { return findDuplicateP(*catalog, item, analysis["sha256Hash"].text()); };
        return timed(run, "filterDuplicates", filter)
            ->mapDataP([=](Value known, Value status) -> Resolution {
              if (!known.isText()) return addP(catalog, item, analysis, run);
              return settleDuplicate(*catalog, item, analysis, known.toText(),
                                     status == "originalLost", run);
            });
      });
}

}  // namespace talvo
