#include "sync/LostDocuments.h"

#include "core/LkLogging.h"
#include "docstore/SpecialKeys.h"
#include "documents/AssetFields.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCatalogUploadStatus.h"

namespace talvo {

using namespace QueuedDocuments;

namespace {

/// Whether the service has had the document.
bool hasBeenSent(const Table& document) {
  return document["_serverProvidedMetadata"].isTable() || Document::created.in(document) ||
         Document::uploadedValues.in(document);
}

/// Returns the edit that makes a photo new: all of its fields, without what came from the service.
Table newPhoto(const Table& photo) {
  Table overlay = fieldsOf(photo);
  overlay.set("_serverProvidedMetadata", Table{{"_delete", true}});
  // Only existing fields are removed. A removal mark for a missing one would stay, and keep out the
  // service's next value.
  if (Document::uploadedValues.in(photo)) Document::uploadedValues.remove(overlay);
  if (AssetFields::chunkedUpload.in(photo)) AssetFields::chunkedUpload.remove(overlay);
  return overlay;
}

}  // namespace

Promise<void> LostDocuments::sendAgainP(Context context, Table document) {
  if (!hasBeenSent(document) || Document::isDeleted(document) || !context.state->hasAllUpdates)
    co_return;
  const std::string type(Document::typeOf(document)), id(Document::idOf(document));
  LkLogging::log("HxZuSyncCycle").warn("The service has lost %s %s", type, id);
  const bool isPhoto = type == Document::kAsset;
  if (isPhoto)
    co_await UploadSteps::sendMembershipsAgainP(context.download.docStore,
                                                context.download.indexStore, id);
  // Any edit of an album or share makes its upload step find out that the service has lost it. One
  // that still waits to be uploaded needs no other, which would end its pause (Postponed.h).
  if (!isPhoto && ZuCatalogUploadStatus::calculateUploadStatus(document) != "uploaded") co_return;
  const char* field = type == Document::kSpace ? "private" : "name";
  const Table overlay = isPhoto ? newPhoto(document) : Table{{field, document[field]}};
  co_await context.download.docStore->editP(type, id, overlay);
}

Promise<void> LostDocuments::checkOwnerP(Context context, std::string type, std::string id) {
  const Table document = co_await documentP(context, type, id);
  if (!hasBeenSent(document) || Document::isDeleted(document)) co_return;
  const std::string url = context.download.catalogUrl + "/" + type + "s/" + id;
  const ServiceAnswer answer =
      co_await settled(HxZuDownloadTask::reloadDocumentP(context.download, type, url));
  if (answer.isMissing()) co_await sendAgainP(context, document);
}

}  // namespace talvo
