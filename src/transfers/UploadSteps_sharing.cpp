// Albums, comments and spaces, and what was deleted.

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/LkLogging.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "transfers/HxZuDownloadTask.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using namespace UploadSteps;
using ZuCentralUploadUtils::jsonOptions;

namespace {

/// What the service has of a document that it has deleted.
Table deleted() { return {{"_deleted", true}}; }

Log& log() { return LkLogging::log("ZuCentralUploadTask"); }

/// The service's answer as an error, for whoever looks into the log as well.
Promise<void> refusedP(const std::string& sent, const ServiceAnswer& answer) {
  log().error(
      "Got status %s back from Zu\n\nwhat we uploaded in body was:\n\n%s\n\nHTML response body "
      "was:\n\n%s\n\n",
      answer.httpStatus, sent, answer.message());
  return Outcome("error", answer.values());
}

/// Takes the document as the service has it now that it has taken the payload.
Promise<void> reloadP(const Ref<Upload>& upload, const Table& payload) {
  const ZuCentralUploadTask::Arguments& arguments = upload->arguments;
  return HxZuDownloadTask::reloadDocumentP({.docStore = arguments.docStore,
                                            .indexStore = arguments.indexStore,
                                            .zuUser = arguments.zuUser},
                                           arguments.docType, upload->docUrl, payload)
      ->mapDataP([](const Ref<DataBlob>&, const Table&) { return Resolved<void>(); });
}

/// What of a document the service can have.
Table withoutNotes(const Table& document) {
  Table value;
  for (auto [key, field] : document)
    if (!key.isText() || !key.text().starts_with('_')) value.set(key, field);
  return value;
}

const char* methodFor(const Table& document) {
  return Document::created.in(document) ? "POST" : "PUT";
}

}  // namespace

Promise<void> UploadSteps::uploadAlbumP(const Ref<Upload>& upload) {
  const Table payload = upload->payload();
  if (payload.empty()) return upload->nothingToUploadP();
  upload->nop = false;
  const std::string body = LkJsonEncoder::encodeZuUploadJson(Upload::withNulls(payload));
  return upload->noteSendingP(payload)
      ->mapDataP([upload, body] {
        return upload->putP(upload->docUrl, body, jsonOptions(methodFor(upload->document)));
      })
      ->mapDataP([upload, payload, sent = body](const Ref<DataBlob>& body, const Table& info) {
        const ServiceAnswer answer({body, info});
        // One that the service never had can't be gone there.
        if (answer.isMissing() && Document::created.in(upload->document))
          return upload->setServerValueP(deleted());
        return answer.isTaken() ? reloadP(upload, payload) : refusedP(sent, answer);
      });
}

namespace {

/// Where a comment that this device has made lies on the service; empty for one without an asset.
std::string commentUrl(const Upload& upload) {
  constexpr std::string_view kCatalogs = "/catalogs/";
  const auto asset = CommentFields::localAsset.in(upload.localOverlay);
  const auto space = CommentFields::localSpace.in(upload.localOverlay);
  std::string base = upload.arguments.catalogUrl;
  const size_t catalogs = base.find(kCatalogs);
  if (!asset || catalogs == base.npos) return {};
  if (space && space->isText()) {
    base.resize(catalogs);
    base += "/spaces/" + std::string(space->text());
  }
  return base + "/assets/" + std::string(*asset) + "/comments/" + upload.arguments.docId;
}

}  // namespace

Promise<void> UploadSteps::uploadCommentP(const Ref<Upload>& upload) {
  const std::string url = commentUrl(*upload);
  if (url.empty()) return Outcome::error("Can't parse catalogUrl");
  upload->docUrl = url;
  const Table payload = upload->payload();
  if (payload.empty()) return upload->nothingToUploadP();
  upload->nop = false;
  if (Document::created.in(upload->document))  // comments don't change once they are sent
    return upload->setServerValueP(withoutNotes(upload->document));

  const std::string body = LkJsonEncoder::encodeZuUploadJson(Upload::withNulls(payload));
  return upload->putP(url, body, jsonOptions())
      ->mapDataP(ZuCentralUploadUtils::filter201("comment", url, body))
      ->mapDataP([upload, payload](const Ref<DataBlob>&, const Table&) {
        Table overlay;
        Document::uploadedValues.set(overlay, payload);
        return upload->applyOverlayP(overlay);
      });
}

namespace {

// What a new space shares, and the memberships that come with it.
constexpr Field<std::string_view> kSpaceAlbum{"_localOnly", "album", "space_album_id"};
constexpr Field<std::string_view> kSpaceAsset{"_localOnly", "asset", "space_asset_id"};

/// Whether the device has still to delete a space from the service.
Promise<bool> hasSpaceToDeleteP(const Upload& upload) {
  return upload.arguments.indexStore
      ->queryP(
          "SELECT 1 FROM zuUploadStatus WHERE docType == 'space' AND zuUploadStatus == "
          "'deleted' LIMIT 1")
      ->mapDataP([](const Rows& rows) { return !rows.empty(); });
}

/// Another space shares the same already: this one goes, with its membership.
Promise<void> giveUpSpaceP(const Ref<Upload>& upload) {
  const Table gone{{"_deleted", true}, {"_zuMetadataUploadStatus", "uploaded"}};
  const Table& space = upload->document;
  return upload->setServerValueP(gone)->mapDataP([upload, gone, space]() -> Promise<void> {
    DocumentStore& store = *upload->arguments.docStore;
    if (auto id = kSpaceAlbum.in(space)) return store.setServerValueP("space_album", *id, gone);
    if (auto id = kSpaceAsset.in(space)) return store.setServerValueP("space_asset", *id, gone);
    log().error("No asset or album, but we somehow got a 412/1028");
    return Outcome::data(true);
  });
}

}  // namespace

Promise<void> UploadSteps::uploadSpaceP(const Ref<Upload>& upload) {
  const Table& space = upload->document;
  const Table payload = upload->payload();
  if (payload.empty()) {
    if (Document::metadataUploadStatus.in(space) == "uploaded") return Upload::restP();
    upload->nop = false;
    return upload->setServerValueP(withoutNotes(space));
  }
  upload->nop = false;
  HttpOptions options = jsonOptions(methodFor(space));
  Table record = Upload::withNulls(payload);
  if (options.requestMethod == "PUT") {
    const auto album = SpaceFields::localAlbum.in(space), asset = SpaceFields::localAsset.in(space);
    Table resources;
    if (album)
      resources.append(
          Table{{"type", "album"}, {"_id", *album}, {"space_album_id", kSpaceAlbum.in(space)}});
    if (asset)
      resources.append(
          Table{{"type", "asset"}, {"_id", *asset}, {"space_asset_id", kSpaceAsset.in(space)}});
    if (!resources.empty()) record.set("resources", resources);
    // The service refuses a second space for the same.
    if (asset || album)
      options.requestHeaders.add("If-None-Match", std::string(asset ? *asset : *album));
  }
  const std::string body = LkJsonEncoder::encodeZuUploadJson(record);
  return upload->noteSendingP(payload)
      ->mapDataP([=] { return upload->putP(upload->docUrl, body, options); })
      ->mapDataP([upload, payload, sent = body](const Ref<DataBlob>& body, const Table& info) {
        const ServiceAnswer answer({body, info});
        if (answer.httpStatus == 412 && answer.serviceError().code == 1028)
          return hasSpaceToDeleteP(*upload)->mapDataP([=](bool has) {
            // It may be the one that shares the same: this one is tried again after that.
            return has ? refusedP(sent, answer) : giveUpSpaceP(upload);
          });
        return answer.isTaken() ? reloadP(upload, payload) : refusedP(sent, answer);
      });
}

namespace {

Promise<void> deleteP(const Ref<Upload>& upload, const std::string& url, const Table& value) {
  upload->nop = false;
  return upload->putP(url, {}, {.requestMethod = "DELETE", .returnHttpErrorsAsData = true})
      ->mapDataP([upload, url, value](const Ref<DataBlob>& body, const Table& info) {
        const ServiceAnswer answer({body, info});
        if (answer.isDeleted()) return upload->setServerValueP(value);
        log().error("Unexpected result code %s on DELETE to %s\n\ndata = %s", answer.httpStatus,
                    url, body->toText());
        return Promise<void>(Outcome("error", Values{body, info}));
      });
}

}  // namespace

Promise<void> UploadSteps::deleteAssetP(const Ref<Upload>& upload) {
  constexpr Field<bool> kDeletedAtZu{"_localOnly", "deletedAtZu"};
  if (kDeletedAtZu.in(upload->document) == true) {
    upload->nop = false;
    return upload->setServerValueP(deleted());
  }
  return deleteP(upload, upload->docUrl,
                 {{"_deleted", true}, {"_zuMetadataUploadStatus", "uploaded"}});
}

Promise<void> UploadSteps::deleteAlbumP(const Ref<Upload>& upload) {
  return deleteP(upload, upload->docUrl, deleted());
}

Promise<void> UploadSteps::deleteSpaceP(const Ref<Upload>& upload) {
  return deleteP(upload, upload->docUrl, deleted());
}

Promise<void> UploadSteps::deleteCommentP(const Ref<Upload>& upload) {
  constexpr Field<std::string_view> kSelf{"links", "self", "href"};
  // One that was sent just now has no link yet.
  const auto self = kSelf.in(upload->document);
  const std::string url =
      self ? ZuCatalogUrls::checkForRelativeUrlAndAppendBase(*self, upload->baseUrl)
           : commentUrl(*upload);
  if (url.empty()) return upload->setServerValueP(deleted());
  return deleteP(upload, url, deleted())
      ->mapP([upload](const ServiceAnswer& answer) -> Promise<void> {
        // Somebody else's stays, also here.
        if (answer.isError() && answer.httpStatus == 403 && answer.isFromService())
          return upload->applyOverlayP({{"_deleted", Table{{"_delete", true}}}});
        return answer;
      });
}

}  // namespace talvo
