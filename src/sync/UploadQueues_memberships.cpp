// Uploads memberships, that is, which photos are in which albums.

#include "core/Contains.h"
#include "documents/AlbumFields.h"
#include "sync/LostDocuments.h"
#include "sync/UploadQueues.h"
#include "transfers/MembershipRequest.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

using namespace QueuedDocuments;

namespace {

/// Adds photos to one album, or removes them from it, in one request.
class AlbumRequest final : public Object {
 public:
  AlbumRequest(const Context& context, Text album) : context_(context), album_(album) {}
  std::string_view className() const noexcept override { return "AlbumRequest"; }
  Text album() const noexcept { return album_; }

  /// Includes a membership in the request. The response names photos, not memberships. So a second
  /// membership of the same photo is left for the next cycle.
  void include(Text membership, int64_t changeCounter, Text asset) {
    if (contains(assets_, asset)) return;
    memberships_.push_back({std::string(membership), changeCounter});
    assets_.emplace_back(asset);
  }

  Promise<void> removeP() {
    const ServiceAnswer answer = co_await settled(context_.download.zuUser->getP(
        url() + "?asset_ids=" + joined(assets_), {.requestMethod = "DELETE"}));
    if (!answer.isDeleted())
      co_return postpone(context_, memberships_, answer.body(), answer.isRefusal());
    madeProgress = true;
    co_await deleteHereP(context_, Document::kAlbumAsset, memberships_);
  }

  Promise<void> addP() {
    std::vector<MembershipRequest::Membership> memberships;
    for (size_t i = 0; i < assets_.size(); i++)
      memberships.push_back({memberships_[i].docId, assets_[i]});
    const ServiceAnswer outcome = co_await settled(context_.download.zuUser->putP(
        url(), MembershipRequest::body(memberships), ZuCentralUploadUtils::jsonOptions("PUT")));
    const MembershipRequest::Answer answer(outcome.isData() ? outcome[0] : Value());
    if (answer.isAlbumGone)
      co_await LostDocuments::checkOwnerP(context_, std::string(Document::kAlbum), album_);
    for (size_t i = 0; i < assets_.size(); i++) {
      const std::string& asset = assets_[i];
      const PendingUpload& membership = memberships_[i];
      auto refusal = std::ranges::find(answer.refused, asset, &MembershipRequest::Refusal::asset);
      if (answer.isAlbumGone) {
        co_await handleMissingP(membership, asset);
      } else if (contains(answer.completed, asset)) {
        co_await handleCompletedP(membership);
      } else if (refusal != answer.refused.end()) {
        co_await handleRefusalP(membership, *refusal);
      } else {
        postpone(context_, {membership}, outcome.body(), outcome.isRefusal());
      }
    }
  }

  bool madeProgress = false;

 private:
  std::string url() const { return context_.download.catalogUrl + "/albums/" + album_ + "/assets"; }

  Promise<void> handleCompletedP(PendingUpload membership) {
    markProgress(membership);
    Table overlay;
    Document::uploadedValues.set(overlay, Table());
    co_await changeP(membership.docId, overlay);
  }
  Promise<void> handleRefusalP(PendingUpload membership, MembershipRequest::Refusal refusal) {
    if (refusal.code == 1000) {
      co_await LostDocuments::checkOwnerP(context_, std::string(Document::kAsset), refusal.asset);
      co_await handleMissingP(membership, refusal.asset);
    } else if (refusal.code == 1002) {
      co_await handleExistingP(membership, refusal.existing);
    } else if (refusal.code == 1029) {
      co_await recreateP(membership, refusal.asset);
    } else {
      const Table moved =
          co_await bumpUploadWaveP(context_, std::string(Document::kAlbumAsset), membership.docId);
      postpone(context_, {{membership.docId, Document::changeCounter.in(moved).value_or(0)}},
               "Got error " + std::to_string(refusal.code) + " for a photo in an album",
               /*isRefused=*/true);
    }
  }
  void markProgress(const PendingUpload& membership) {
    madeProgress = true;
    context_.state->postponed.remove(membership.docId);
  }
  Promise<void> changeP(const std::string& id, const Table& overlay) {
    return context_.download.docStore->editP(Document::kAlbumAsset, id, overlay);
  }

  /// Acts on a membership whose photo or album isn't on the service. If one of them has been
  /// deleted, or isn't on this device either, deletes the membership. Otherwise it waits until both
  /// have been uploaded.
  Promise<void> handleMissingP(PendingUpload membership, std::string assetId) {
    const Table album = co_await documentP(context_, Document::kAlbum, album_);
    const Table asset = co_await documentP(context_, Document::kAsset, assetId);
    auto hasGone = [](const Table& document) {
      return Document::isDeleted(document) || !Document::changeCounter.in(document);
    };
    if (!hasGone(album) && !hasGone(asset))
      co_return postpone(context_, {membership}, "A photo or its album isn't on the service yet",
                         /*isRefused=*/true);
    markProgress(membership);
    co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
  }

  /// Acts on a photo that another device has added to the album already. Its membership replaces
  /// the one of this device.
  Promise<void> handleExistingP(PendingUpload membership, Table existing) {
    markProgress(membership);
    co_await HxZuDownloadTask::receiveP(context_.download, Table::list({existing}),
                                        Document::kAlbumAsset);
    if (existing["_id"] != membership.docId)
      co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
  }

  /// Acts on an id that the service uses for another membership: creates this one again with a new
  /// id.
  Promise<void> recreateP(PendingUpload membership, std::string asset) {
    markProgress(membership);
    co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
    Table overlay;
    AlbumAssetFields::album.set(overlay, album_);
    AlbumAssetFields::asset.set(overlay, asset);
    co_await changeP(LkIdGenerator::uuidInLowercaseHex(), overlay);
  }

  const Context context_;
  const std::string album_;
  std::vector<PendingUpload> memberships_;
  std::vector<std::string> assets_;  // the memberships' photos, in the same order
};

/// Sends a request for each album of the next memberships. Resolves with whether any of them made
/// progress.
Promise<bool> sendP(Context context, const char* sql, Promise<void> (AlbumRequest::*requestP)()) {
  const Rows rows = co_await rowsP(context, sql);
  Table requests;
  Ref<AlbumRequest> latest;
  for (auto [id, album, asset, counter] : rows.as<Text, Text, Text, int64_t>()) {
    if (!latest || latest->album() != album)
      requests.append(latest = make<AlbumRequest>(context, album));
    latest->include(id, counter, asset);
  }
  co_await LkPromises::allP(
      [requestP](const Ref<AlbumRequest>& request) { return ((*request).*requestP)(); }, requests,
      kMaxParallel);
  co_return std::ranges::any_of(requests.items(), [](const Value& request) {
    return request.as<AlbumRequest>()->madeProgress;
  });
}

}  // namespace

// The "+" makes SQLite use the index of deletions, as there may be thousands of additions.
constexpr const char* kNextRemovals = R"(
    SELECT docId, albumId, assetId, changeCounter FROM zuUploadStatus
    WHERE zuUploadStatus == 'deleted' AND +docType == 'album_asset'
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
    ORDER BY albumId, changeCounter LIMIT 50)";

Promise<bool> UploadQueues::processDeleteAlbumAssetQueueP(Context context) {
  return sendP(context, kNextRemovals, &AlbumRequest::removeP);
}

// A removal names only the album and the photo, so it would undo a later addition. Therefore the
// addition waits for it.
constexpr const char* kNextAdditions = R"(
    SELECT docId, albumId, assetId, changeCounter FROM zuUploadStatus
    WHERE docType == 'album_asset' AND zuUploadStatus != 'deleted'
      AND docId NOT IN ( SELECT docId FROM TEMP_ids )
      AND ( albumId, assetId ) NOT IN (
        SELECT albumId, assetId FROM zuUploadStatus
        WHERE zuUploadStatus == 'deleted' AND +docType == 'album_asset'
          AND albumId NOT NULL AND assetId NOT NULL )
    ORDER BY albumId, changeCounter LIMIT 50)";

Promise<bool> UploadQueues::processCreateAlbumAssetQueueP(Context context) {
  return sendP(context, kNextAdditions, &AlbumRequest::addP);
}

}  // namespace talvo
