// Uploads the deletions of photos.

#include "documents/AssetFields.h"
#include "sync/QueuedDocuments.h"
#include "sync/UploadQueues.h"

namespace talvo {

using namespace QueuedDocuments;

namespace {

// Photos that wait to be uploaded, have no original on this device, and may be copies. Without the
// last condition, these would be all photos from other devices that were edited here.
constexpr const char* kWithoutFile = R"(
    SELECT docId FROM zuUploadStatus
    WHERE docType == 'asset' AND zuUploadStatus != 'deleted' AND NOT EXISTS (
      SELECT 1 FROM cacheReferences
      WHERE cacheReferences.docId == zuUploadStatus.docId AND renditionName == 'original' )
    AND NOT EXISTS (
      SELECT 1 FROM coreInfo
      WHERE coreInfo.docId == zuUploadStatus.docId AND copyTimestamp IS NULL ))";

/// Returns the URLs of originals that the service still has to copy, for copies of photos that were
/// made on this device without having the original.
Promise<Table> neededMastersP(Context context) {
  const Rows unsent = co_await context.download.indexStore->queryP(kWithoutFile);
  Table masters;
  for (Row row : unsent) {
    const Table photo = co_await documentP(context, Document::kAsset, row.text(0));
    if (AssetFields::originalFilePath.in(photo)) continue;
    if (auto master = AssetFields::copyMasterFrom.in(photo)) masters.append(*master);
  }
  co_return masters;
}

}  // namespace

// The "+" makes SQLite use the index of deletions, not that of types.
constexpr const char* kNextToDelete = R"(
    SELECT docId, changeCounter FROM zuUploadStatus
    WHERE zuUploadStatus == 'deleted' AND +docType == 'asset'
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY captureDate DESC, validRev LIMIT 100)";

Promise<bool> UploadQueues::processDeleteQueueP(Context context) {
  const Rows rows = co_await rowsP(context, kNextToDelete);
  if (rows.empty()) co_return false;

  // Deleting a photo also deletes its original. So a photo that the service still has to copy waits
  // until it has.
  const Table masters = co_await neededMastersP(context);
  std::vector<PendingUpload> photos;
  std::vector<std::string> ids;
  for (auto [id, counter] : rows.as<Text, int64_t>()) {
    auto isCopied = [address = "/assets/" + std::string(id) + "/"](const Value& master) {
      return master.text().find(address) != Text::npos;
    };
    if (std::ranges::any_of(masters.items(), isCopied)) continue;
    photos.push_back({std::string(id), counter});
    ids.emplace_back(id);
  }
  if (photos.empty()) co_return false;

  const ServiceAnswer answer = co_await settled(context.download.zuUser->getP(
      context.download.catalogUrl + "/assets?asset_ids=" + joined(ids),
      {.requestMethod = "DELETE"}));
  if (!answer.isDeleted()) {
    postpone(context, photos, answer.body(), answer.isRefusal());
    co_return false;
  }
  co_await deleteHereP(context, Document::kAsset, photos);
  co_return true;
}

}  // namespace talvo
