// Uploads albums, comments and spaces, and deletions.

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "core/LkLogging.h"
#include "docstore/SpecialKeys.h"
#include "documents/AlbumFields.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "transfers/UploadSteps.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

using namespace UploadSteps;
using ZuCentralUploadUtils::jsonOptions;

namespace {

/// Returns the service's value of a document that it has deleted.
Table deleted() { return {{"_deleted", true}}; }

Log& log() { return LkLogging::log("ZuCentralUploadTask"); }

/// Logs a response that refuses a request, and returns it as an error.
Outcome refusal(const std::string& sent, const ServiceAnswer& answer) {
  log().error(
      "Got status %s back from Zu\n\nwhat we uploaded in body was:\n\n%s\n\nHTML response body "
      "was:\n\n%s\n\n",
      answer.httpStatus, sent, answer.message());
  return Outcome("error", answer.values());
}

const char* methodFor(const Table& document) {
  return Document::created.in(document) ? "POST" : "PUT";
}

// Photos that somebody likes are in that user's album of favourites, too. Those rows have no
// document of their own.
constexpr const char* kMembershipsOf = R"(
    SELECT docId, albumId, assetId FROM album_asset
    WHERE ( albumId == ?1 OR assetId == ?1 ) AND docId != assetId)";
constexpr const char* kSpacesOf = R"(
    SELECT spaceId FROM space_album WHERE albumId == ?1
    UNION SELECT spaceId FROM space_asset WHERE assetId == ?1)";

/// Uploads an album that the service no longer has. The service may have lost it, for example when
/// it was restored from a backup. Then it accepts the album as a new one, and after it the photos
/// in the album.
HttpResult sendAlbumAnewP(const Upload& upload) {
  co_await sendMembershipsAgainP(upload.arguments.docStore, upload.arguments.indexStore,
                                 upload.arguments.docId);
  const Table album{{"name", upload.document["name"]}, {"cover", upload.document["cover"]}};
  co_return upload.putP(upload.docUrl, LkJsonEncoder::encodeZuUploadJson(album), jsonOptions());
}

}  // namespace

Promise<void> UploadSteps::sendMembershipsAgainP(Ref<DocumentStore> store, Ref<HxIndexStore> index,
                                                 std::string id) {
  const Rows rows = co_await index->queryP(kMembershipsOf, {id});
  using Text = std::string_view;
  for (auto [docId, album, asset] : rows.as<Text, Text, Text>()) {
    Table membership;
    AlbumAssetFields::album.set(membership, album);
    AlbumAssetFields::asset.set(membership, asset);
    co_await store->editP(Document::kAlbumAsset, docId, membership);
  }
  // Any edit of a space makes its upload step find out that the service has lost it.
  const Rows spaces = co_await index->queryP(kSpacesOf, {id});
  for (auto [docId] : spaces.as<Text>()) {
    const auto [document, state] = co_await store->docValueOnceP(Document::kSpace, docId);
    const Table space = document.table();
    if (!Document::created.in(space) || Document::isDeleted(space)) continue;
    const Table edit{{"private", space["private"]}};
    co_await store->editP(Document::kSpace, docId, edit);
  }
}

Promise<void> UploadSteps::uploadAlbumP(Upload& upload) {
  const Table payload = upload.payload();
  if (payload.empty()) co_return co_await upload.markUploadedP();
  upload.nop = false;
  const std::string body = LkJsonEncoder::encodeZuUploadJson(Upload::withNulls(payload));
  ServiceAnswer answer =
      co_await upload.sendP(payload, upload.docUrl, body, jsonOptions(methodFor(upload.document)));
  // If somebody has deleted the album, this is refused too, and the feed of updates reports it.
  if (answer.isMissing() && Document::created.in(upload.document))
    answer = co_await settled(sendAlbumAnewP(upload));
  if (!answer.isStored()) co_await refusal(body, answer);
  co_await upload.reloadP(payload);
}

namespace {

/// Returns the URL of a comment that this device has created; empty for one without an asset.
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

Promise<void> UploadSteps::uploadCommentP(Upload& upload) {
  const std::string url = commentUrl(upload);
  if (url.empty()) co_await Outcome::error("Can't parse catalogUrl");
  upload.docUrl = url;
  const Table payload = upload.payload();
  if (payload.empty()) co_return co_await upload.markUploadedP();
  upload.nop = false;
  if (Document::created.in(upload.document))  // comments don't change once they are sent
    co_return co_await upload.setServerValueP(fieldsOf(upload.document));

  const std::string body = LkJsonEncoder::encodeZuUploadJson(Upload::withNulls(payload));
  const ServiceAnswer answer = co_await upload.putP(url, body, jsonOptions());
  co_await ZuCentralUploadUtils::filter201(answer, "comment", url, body);
  Table overlay;
  Document::uploadedValues.set(overlay, payload);
  co_await upload.applyOverlayP(overlay);
}

namespace {

// The ids of the memberships that come with a new space.
constexpr Field<std::string_view> kSpaceAlbum{"_localOnly", "album", "space_album_id"};
constexpr Field<std::string_view> kSpaceAsset{"_localOnly", "asset", "space_asset_id"};

constexpr const char* kSharedBy = R"(
    SELECT 'album', docId, albumId FROM space_album WHERE spaceId == ?1
    UNION ALL SELECT 'asset', docId, assetId FROM space_asset WHERE spaceId == ?1)";

/// Uploads a space that the service has lost as a new one. It gets the same web link.
HttpResult sendSpaceAnewP(const Upload& upload) {
  const Rows shared =
      co_await upload.arguments.indexStore->queryP(kSharedBy, {upload.arguments.docId});
  if (shared.empty()) co_return Outcome::error("The space shares nothing");
  Table record, resources;
  for (const char* field : {"download", "private", "subtype"})
    record.set(field, upload.document[field]);
  using Text = std::string_view;
  for (auto [type, membership, item] : shared.as<Text, Text, Text>())
    resources.append(
        Table{{"type", type}, {"_id", item}, {"space_" + std::string(type) + "_id", membership}});
  record.set("resources", resources);
  HttpOptions options = jsonOptions();
  options.requestHeaders.add("If-None-Match", std::string(shared[0].text(2)));
  co_return upload.putP(upload.docUrl, LkJsonEncoder::encodeZuUploadJson(record), options);
}

constexpr const char* kSpaceToDelete = R"(
    SELECT 1 FROM zuUploadStatus
    WHERE docType == 'space' AND zuUploadStatus == 'deleted' LIMIT 1)";

/// Deletes a space and its membership, because another space shares the same album or asset
/// already.
Promise<void> deleteRedundantSpaceP(Upload& upload) {
  const Table gone{{"_deleted", true}, {"_zuMetadataUploadStatus", "uploaded"}};
  DocumentStore& store = *upload.arguments.docStore;
  co_await upload.setServerValueP(gone);
  const auto album = kSpaceAlbum.in(upload.document), asset = kSpaceAsset.in(upload.document);
  if (album) {
    co_await store.setServerValueP("space_album", *album, gone);
  } else if (asset) {
    co_await store.setServerValueP("space_asset", *asset, gone);
  } else {
    log().error("No asset or album, but we somehow got a 412/1028");
  }
}

}  // namespace

Promise<void> UploadSteps::uploadSpaceP(Upload& upload) {
  const Table& space = upload.document;
  const Table payload = upload.payload();
  if (payload.empty()) {
    if (Document::metadataUploadStatus.in(space) == "uploaded") co_return co_await Upload::idleP();
    upload.nop = false;
    co_return co_await upload.setServerValueP(fieldsOf(space));
  }
  upload.nop = false;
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
    // This header makes the service refuse a second space for the same album or asset.
    if (asset || album)
      options.requestHeaders.add("If-None-Match", std::string(asset ? *asset : *album));
  }
  const std::string body = LkJsonEncoder::encodeZuUploadJson(record);
  ServiceAnswer answer = co_await upload.sendP(payload, upload.docUrl, body, options);
  if (answer.isMissing() && Document::created.in(space))
    answer = co_await settled(sendSpaceAnewP(upload));
  if (answer.httpStatus == 412 && answer.serviceError().code == 1028) {
    // The other space may be one that this device has still to delete. Then this one is sent again.
    const Rows spaces = co_await upload.arguments.indexStore->queryP(kSpaceToDelete);
    if (spaces.empty()) co_return co_await deleteRedundantSpaceP(upload);
  }
  if (!answer.isStored()) co_await refusal(body, answer);
  co_await upload.reloadP(payload);
}

namespace {

Promise<void> deleteP(Upload& upload, std::string url, Table value) {
  upload.nop = false;
  const ServiceAnswer answer =
      co_await upload.putP(url, {}, {.requestMethod = "DELETE", .returnHttpErrorsAsData = true});
  if (answer.isDeleted()) co_return co_await upload.setServerValueP(value);
  log().error("Unexpected result code %s on DELETE to %s\n\ndata = %s", answer.httpStatus, url,
              answer.message());
  co_await Outcome("error", answer.values());
}

}  // namespace

Promise<void> UploadSteps::deleteAssetP(Upload& upload) {
  constexpr Field<bool> kDeletedAtZu{"_localOnly", "deletedAtZu"};
  if (kDeletedAtZu.in(upload.document) == true) {
    upload.nop = false;
    return upload.setServerValueP(deleted());
  }
  return deleteP(upload, upload.docUrl,
                 {{"_deleted", true}, {"_zuMetadataUploadStatus", "uploaded"}});
}

Promise<void> UploadSteps::deleteAlbumP(Upload& upload) {
  return deleteP(upload, upload.docUrl, deleted());
}

Promise<void> UploadSteps::deleteSpaceP(Upload& upload) {
  return deleteP(upload, upload.docUrl, deleted());
}

Promise<void> UploadSteps::deleteCommentP(Upload& upload) {
  constexpr Field<std::string_view> kSelf{"links", "self", "href"};
  // A comment that was sent just now has no link yet.
  const auto self = kSelf.in(upload.document);
  const std::string url =
      self ? ZuCatalogUrls::checkForRelativeUrlAndAppendBase(*self, upload.baseUrl)
           : commentUrl(upload);
  if (url.empty()) co_return co_await upload.setServerValueP(deleted());
  const ServiceAnswer answer = co_await settled(deleteP(upload, url, deleted()));
  // Other people's comments can't be deleted, so they stay here too. A comment without a link is
  // the user's own, and its deletion waits.
  if (self && answer.isError() && answer.httpStatus == 403 && answer.isFromService())
    co_return co_await upload.applyOverlayP({{"_deleted", Table{{"_delete", true}}}});
  co_await answer;
}

}  // namespace talvo
