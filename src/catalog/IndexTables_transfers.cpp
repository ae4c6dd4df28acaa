/*
 * Works out from each document what this device still has to upload, download or may purge, and
 * which files were imported before. The rows depend on the document's fields, on
 * calculateUploadStatus() and, for the two status tables, on the device's name. A finished task
 * has no row: when a document changes so that its condition no longer holds, its `map` function
 * emits nothing. The small predicates on originals are shared by the status for the view and the
 * list of missing originals, which keeps the two in step. Arguments of `emit` follow the column
 * order in ofTransfers().
 */
#include "catalog/IndexTables.h"
#include "core/Contains.h"
#include "core/LkLogging.h"
#include "core/Universe.h"
#include "documents/AlbumFields.h"
#include "platform/LkDeviceUtils.h"
#include "transfers/AssetPicture.h"
#include "transfers/HxZuSyncConstants.h"
#include "transfers/ZuCatalogUploadStatus.h"

namespace talvo {

namespace {

using IndexTables::isLive;
using Text = std::string_view;
using namespace ZuCatalogUploadStatus;

Log& uploadLog() { return LkLogging::log("ZuCatalogIndexDefinitions::uploadStatus"); }
Log& cacheLog() { return LkLogging::log("ZuCatalogIndexDefinitions::cacheReferences"); }
Log& originalsLog() { return LkLogging::log("ZuCatalogIndexDefinitions::missingOriginals"); }

/// Returns whether the document is from the overlay store. The slot store keeps no upload status,
/// so all its documents would count as not uploaded.
bool hasUploadStatus(const Table& document) { return !document["_docType"].isAbsent(); }

// The tables of documents that have to be uploaded.

int uploadOrder(const Table& document, Text type, Text status) {
  using namespace HxZuSyncConstants;
  // Whether other people can see the photo, perhaps in an earlier version.
  const bool isShown = AssetFields::previewLink.href.in(document).has_value();
  // The deletion of a photo waits until its copies have the original.
  const bool isCopy = AssetFields::copyMasterFrom.in(document).has_value();
  // The first test that holds decides. An asset that others can already see therefore goes with
  // the changes if isNotUploaded() accepts its status, even if that status is "notUploaded", which
  // would otherwise mean kAssetPreviewPixels.
  if (status == "deleted" || isCopy || (isNotUploaded(status) && isShown)) return kChangeOrder;
  if (type == Document::kAsset && status == "notUploaded") return kAssetPreviewPixels;
  // The original has an order of its own, apart from the preview's, so the two stages of a new
  // photo can be queued separately.
  if (type == Document::kAsset && status == "notUploadedStage2-original") return kAssetFullPixels;
  return uploadOrderForDocType(type);
}

void mapUploadStatus(const Table& document, Emit& emit) {
  uploadLog().debug("zuUploadStatus reindexing %s", document);
  const Text type = Document::typeOf(document);
  constexpr Text kSent[] = {Document::kAsset, Document::kAlbum, Document::kAlbumAsset,
                            Document::kSpace, Document::kComment};
  // Deleted documents aren't filtered out, since a deletion has to be uploaded too.
  if (!hasUploadStatus(document) || !contains(kSent, type)) return;
  const std::string status = calculateUploadStatus(document);
  // Having no row is what takes a document out of the upload queue.
  if (status == "uploaded") return;
  uploadLog().debug("docValue = %s\n\nuploadStatus = %s\n\n", document, status);

  using namespace AlbumAssetFields;
  // A membership made on this device may only have local ids for its album and its asset; they are
  // used until the fields of the first choice are set.
  auto either = [&](const Field<Text>& field, const Field<Text>& local) {
    auto id = field.in(document);
    return id ? id : local.in(document);
  };
  // A document without a wave counts as wave 1. The index zuUploadStatus_queue sorts by
  // uploadOrder first and by the wave within it.
  emit(status, type, AssetFields::captureDate.in(document), either(album, localAlbum),
       either(asset, localAsset), uploadOrder(document, type, status),
       Document::changeCounter.in(document), Document::uploadWave.in(document).value_or(1));
}

/// Returns whether the service has the asset's original, thumbnails and preview, possibly of an
/// earlier version.
bool isOnService(const Table& asset) {
  using namespace AssetFields;
  // One missing link of the four is enough for false.
  for (const Link* link : {&masterLink, &thumbnailLink, &thumbnail2xLink, &previewLink})
    if (!link->href.in(asset)) return false;
  return true;
}

// These return whether a file has to be downloaded to the documents folder. A file in the caches
// folder doesn't count, since it may be purged.
bool lacksOriginal(const Table& asset) {
  // A file without the cache flag counts as being in the documents folder.
  return !AssetFields::originalFilePath.in(asset) ||
         AssetFields::original.isInCacheFolder.in(asset).value_or(false);
}
bool lacksLatestOriginal(const Table& asset) {
  return !AssetFields::latestOriginalFilePath.in(asset) ||
         AssetFields::latestOriginal.isInCacheFolder.in(asset).value_or(false);
}

// Translates the upload status into what a user should see for a photo, and adds cases that the
// upload itself doesn't know, such as an original that another device still has to send. A photo
// that is uploaded and whose original is here gets no row.
void mapUploadStatusForView(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  uploadLog().debug("zuUploadStatusForView reindexing %s", asset);
  if (!hasUploadStatus(asset) || Document::isDeleted(asset) || !IndexTables::hasThumbnail(asset))
    return;
  std::string status = calculateUploadStatus(asset);
  std::string device;
  if (HxZuSyncConstants::isNotUploaded(status)) {
    // All four files on the service mean that an earlier version is there, so this is a change;
    // otherwise the photo counts as new.
    status = isOnService(asset) ? "notUploadedChanged" : "notUploadedNew";
  } else if (status == "uploaded") {
    // The status is "uploaded", yet the service has no original. Either it is marked as lost, or
    // the device that imported it still has to send it; only in the second case is the device
    // named.
    if (!masterLink.href.in(asset)) {
      const bool isLost = originalStatus.in(asset) == "lost";
      status = isLost ? "originalLost" : "uploadingOtherDevice";
      if (!isLost) device = importedOnDevice.in(asset).value_or("unknown device");
    } else if (lacksOriginal(asset) ||
               (!assetOriginalIsValid(asset) && lacksLatestOriginal(asset))) {
      // The service has an original, but this device lacks the file it needs: the first original,
      // or the latest one if the first is out of date. A copy in the caches folder doesn't help,
      // so such a photo is shown as downloading too.
      status = "downloadingOriginal";
    }
  }
  uploadLog().debug("docValue = %s\n\nuploadStatus = %s\n\n", asset, status);
  // Other statuses pass through unchanged. The last column joins status and device, so that photos
  // can be grouped by both with one comparison: "uploadingOtherDevice" and "Tablet" give
  // "uploadingOtherDeviceTablet".
  if (status != "uploaded" && status != "deleted")
    emit(status, Document::typeOf(asset), captureDate.in(asset), device, status + device);
}

// The tables of earlier imports.

void mapImportSource(const Table& asset, Emit& emit) {
  // The row ends with the deletion of the asset. The rows of autoImportLog come from documents of
  // their own and don't depend on the asset's.
  if (!isLive(asset, Document::kAsset)) return;
  auto digest = AssetFields::sha256.in(asset);
  auto url = AssetFields::localUrl.in(asset);
  // Either value is enough for a row, so a query has to expect the other one to be absent. That is
  // also why each column has its own index.
  if (digest || url) emit(digest, url);
}

void mapAutoImportLog(const Table& entry, Emit& emit) {
  static constexpr Field<Text> kSha256{"_localOnly", "sha256"};
  if (!isLive(entry, Document::kAutoImport)) return;
  auto digest = kSha256.in(entry);
  auto url = AssetFields::localUrl.in(entry);
  if (digest || url) emit(digest, url);
}

// The tables of cached files.

struct Reference {
  const char* name;
  // The MD5 for thumbnails and previews, but a file path for originals. Both end up in the column
  // `md5`.
  std::optional<std::string> key;
  std::optional<double> size;
  std::optional<int64_t> epoch;
  // Stands in for `size` if the document doesn't record one, so that sums over the table still
  // count the file.
  double usualSize;
  // Whether the file could be had again: for renditions this is isReplaceable(), for the original
  // isOriginalSent().
  bool hasUploaded;
};

void emitReference(const Table& document, const Reference& reference, Emit& emit) {
  if (!reference.key) return;
  // A file without a recorded epoch counts as used in epoch 1, the oldest there is, so it comes
  // first in the index cacheReferences_potentialVictims. A preview with neither size nor epoch is
  // listed with 150000 and 1.
  const int64_t epoch = reference.epoch.value_or(1);
  emit(*reference.key, reference.name, reference.size.value_or(reference.usualSize), epoch,
       reference.hasUploaded ? 1 : 0);
  cacheLog().debug("photoId = %s | renditionName = %s | size = %s | epoch  %s | hasUploaded = %s",
                   Document::idOf(document), reference.name, reference.size, epoch,
                   reference.hasUploaded);
}

/// Returns the path in a field, corrected if the app's folders have moved.
std::optional<std::string> pathIn(const Table& document, const Field<Text>& field) {
  auto path = field.in(document);
  return path ? std::optional(checkAndCorrectLocalPath(std::string(*path))) : std::nullopt;
}

// Emits up to five rows for a document, one for each cached file. It doesn't test for deletion: as
// long as a deleted document still has these fields, its files stay listed.
void mapCacheReferences(const Table& document, Emit& emit) {
  using namespace AssetFields;
  auto rendition = [&](const AssetPicture& picture, double usual) {
    const Rendition& fields = picture.fields;
    auto key = fields.md5.in(document);
    emitReference(document,
                  {picture.name, key ? std::optional(std::string(*key)) : std::nullopt,
                   fields.size.in(document), fields.epoch.in(document), usual,
                   picture.isReplaceable(document)},
                  emit);
  };
  auto file = [&](const char* name, const OriginalFile& fields, const Field<Text>& path,
                  double usual, bool hasUploaded) {
    // A path alone isn't enough; the document also needs the file's record, which holds its size
    // and epoch.
    if (!fields.all.in(document)) return;
    emitReference(document,
                  {name, pathIn(document, path), fields.size.in(document),
                   fields.epoch.in(document), usual, hasUploaded},
                  emit);
  };
  rendition(AssetPicture::kThumbnail, 12'000);
  rendition(AssetPicture::kThumbnail2x, 48'000);
  rendition(AssetPicture::kPreview, 150'000);
  file("original", original, originalFilePath, 20'000'000, AssetPicture::isOriginalSent(document));
  // The latest original was downloaded, so the service has it.
  file("latestOriginal", latestOriginal, latestOriginalFilePath, 1'000'000, true);
}

// Unlike cacheReferences, this leaves out originals and deleted assets. An asset has up to three
// rows, one for each MD5 it knows.
void mapRenditionReferences(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (!isLive(asset, Document::kAsset)) return;
  for (const Rendition* rendition : {&thumbnail, &thumbnail2x, &preview})
    if (auto key = rendition->md5.in(asset)) emit(key);
}

// The tables of originals that are on this device, or should be.

void mapMissingOriginals(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (!isLive(asset, Document::kAsset)) return;
  if (originalFilePath.in(asset)) originalsLog().debug("scanning %s", asset);
  const bool isValid = assetOriginalIsValid(asset);
  const bool hasMaster = masterLink.href.in(asset).has_value();
  // If the first original is valid, only that file matters. If it is out of date, either of two
  // gaps is enough: the latest original isn't kept here, or the service has a first master and the
  // first original isn't kept here. Without a link there is nothing to download, so there is no
  // row.
  const bool isWanted = isValid ? hasMaster && lacksOriginal(asset)
                                : (hasMaster && lacksLatestOriginal(asset)) ||
                                      (firstMasterLink.href.in(asset) && lacksOriginal(asset));
  if (!isWanted) return;
  originalsLog().debug(isValid ? "flagged %s for download because original missing"
                               : "flagged %s for download because original out of date",
                       Document::idOf(asset));
  // The flag is read from the file that is current, also if the row is only due to the first
  // original. The index missingOriginals_next begins with this flag, so originals marked as
  // missing on the service (1) come after all others (0).
  const OriginalFile& file = isValid ? original : latestOriginal;
  emit(Document::idOf(asset), captureDate.in(asset),
       file.missingInZu.in(asset).value_or(false) ? 1 : 0);
}

// Lists originals that take up space in the documents folder although the service has a master.
void mapOriginalsInDocuments(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (!isLive(asset, Document::kAsset) || !masterLink.href.in(asset)) return;
  auto kept = [&](const OriginalFile& fields, const Field<Text>& path) {
    // A file in the caches folder is already listed for purging in cacheReferences, so it is left
    // out here.
    return fields.isInCacheFolder.in(asset).value_or(false) ? std::nullopt : pathIn(asset, path);
  };
  // The first original is only listed once it has been sent, and the latest only while it is
  // valid. One of them is enough for a row; the other column is then absent.
  auto first =
      AssetPicture::isOriginalSent(asset) ? kept(original, originalFilePath) : std::nullopt;
  auto latest = assetLatestOriginalIsValid(asset) ? kept(latestOriginal, latestOriginalFilePath)
                                                  : std::nullopt;
  if (first || latest) emit(Document::idOf(asset), first, latest);
}

}  // namespace

// The columns docId and validRev in the indexes aren't declared here; the index store adds them.
// An index with a WHERE clause only holds the rows that match, so SQLite can use it only for
// queries whose own condition implies that clause.
IndexTables::Definition IndexTables::ofTransfers() {
  // An asset's status also depends on this device's name: the device that imported an original
  // looks for it if it is lost. If the name changes, the tables are filled again.
  const std::string version =
      "5 " + Universe::current().process().platform<LkDeviceUtils>().deviceName;
  return {
      .tables =
          {{.sql = "CREATE TABLE zuUploadStatus( zuUploadStatus, docType, captureDate, albumId, "
                   "assetId, uploadOrder NOT NULL, changeCounter, uploadWave )",
            .mapVersion = version,
            .map = &mapUploadStatus},
           {.sql = "CREATE TABLE zuUploadStatusForView( zuUploadStatus, docType, captureDate, "
                   "deviceName, uploadStatusWithDeviceId )",
            .mapVersion = version,
            .map = &mapUploadStatusForView},
           {.sql = "CREATE TABLE importSource( sha256, localUrl )", .map = &mapImportSource},
           {.sql = "CREATE TABLE autoImportLog( sha256, localUrl )", .map = &mapAutoImportLog},
           {.sql = "CREATE TABLE cacheReferences( md5, renditionName, size, epoch, hasUploaded )",
            .mapVersion = "2",
            .map = &mapCacheReferences},
           {.sql = "CREATE TABLE nonOriginalsCacheReferences( md5 )",
            .map = &mapRenditionReferences},
           {.sql = "CREATE TABLE missingOriginals( photoId, captureDate, missingInZu )",
            .map = &mapMissingOriginals},
           {.sql = "CREATE TABLE currentOriginalsInDocuments( photoId, originalFilePath, "
                   "latestOriginalFilePath )",
            .mapVersion = "2",
            .map = &mapOriginalsInDocuments}},
      .indexes = {
          // For the order in which documents and album memberships are uploaded.
          "CREATE INDEX zuUploadStatus_queue ON zuUploadStatus( uploadOrder, uploadWave, "
          "zuUploadStatus, captureDate DESC, validRev )",
          "CREATE INDEX zuUploadStatus_memberships ON zuUploadStatus( docType, albumId, "
          "changeCounter )",
          "CREATE INDEX zuUploadStatus_deletions ON zuUploadStatus( captureDate DESC, validRev ) "
          "WHERE zuUploadStatus == 'deleted'",
          // For the number of conflicts, which the status bar reads after each upload.
          "CREATE INDEX zuUploadStatus_conflicts ON zuUploadStatus( zuUploadStatus ) "
          "WHERE zuUploadStatus == '_conflict'",
          "CREATE INDEX zuUploadStatusForView_trackContents ON zuUploadStatusForView( "
          "uploadStatusWithDeviceId, captureDate DESC, docId )",
          "CREATE INDEX importSource_sha256 ON importSource( sha256 )",
          "CREATE INDEX importSource_localUrl ON importSource( localUrl )",
          "CREATE INDEX autoImportLog_sha256 ON autoImportLog( sha256 )",
          "CREATE INDEX autoImportLog_localUrl ON autoImportLog( localUrl )",
          "CREATE INDEX cacheReferences_epoch ON cacheReferences( epoch DESC, size )",
          "CREATE INDEX cacheReferences_md5 ON cacheReferences( md5 ASC, docId )",
          "CREATE INDEX cacheReferences_potentialVictims ON cacheReferences( epoch ASC, size DESC, "
          "docId )",
          "CREATE INDEX nonOriginalsCacheReferences_md5 ON nonOriginalsCacheReferences( md5 )",
          "CREATE INDEX missingOriginals_index ON missingOriginals( photoId, missingInZu )",
          // To find the next original to download.
          "CREATE INDEX missingOriginals_next ON missingOriginals( missingInZu, captureDate, docId "
          ")",
          "CREATE INDEX currentOriginalsInDocuments_index ON currentOriginalsInDocuments( photoId "
          ")"}};
}

}  // namespace talvo
