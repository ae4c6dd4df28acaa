// Uploads memberships, that is, which photos are in which albums.

#include "core/Contains.h"
#include "core/Format.h"
#include "documents/AlbumFields.h"
#include "sync/LostDocuments.h"
#include "sync/UploadQueues.h"
#include "transfers/HxZuSyncConstants.h"
#include "transfers/MembershipRequest.h"
#include "transfers/ZuCentralUploadUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

using namespace QueuedDocuments;

namespace {

/// Photos that one request adds to an album, or removes from it.
struct Batch {
  std::string album;
  bool isRemoval;
  std::vector<PendingUpload> memberships;
  std::vector<std::string> assets;  // the memberships' photos, in the same order
};

class AlbumPass final : public Object {
 public:
  AlbumPass(const Context& context, std::vector<Batch> batches)
      : context_(context), batches_(std::move(batches)) {}
  std::string_view className() const noexcept override { return "AlbumPass"; }

  /// Sends the batches one after another. All of them are additions, or all are removals.
  Promise<void> runP() {
    for (const Batch& batch : batches_) {
      if (batch.isRemoval) {
        co_await removeP(batch);
      } else {
        co_await addP(batch);
      }
      if (mustEnd_) co_return;
    }
  }
  bool madeProgress = false;

 private:
  std::string url(const Batch& batch) const {
    return context_.download.catalogUrl + "/albums/" + batch.album + "/assets";
  }
  void postponeAll(const std::vector<PendingUpload>& memberships, const Value& failure,
                   bool isRefused) {
    mustEnd_ = true;
    postpone(context_, memberships, failure, isRefused);
  }

  Promise<void> removeP(Batch batch) {
    const ServiceAnswer answer = co_await settled(context_.download.zuUser->getP(
        url(batch) + "?asset_ids=" + joined(batch.assets), {.requestMethod = "DELETE"}));
    if (!answer.isDeleted())
      co_return postponeAll(batch.memberships, answer.body(), answer.isRefusal());
    madeProgress = true;
    co_await deleteHereP(context_, Document::kAlbumAsset, batch.memberships);
  }

  Promise<void> addP(Batch batch) {
    std::vector<MembershipRequest::Membership> memberships;
    for (size_t i = 0; i < batch.assets.size(); i++)
      memberships.push_back({batch.memberships[i].docId, batch.assets[i]});
    const ServiceAnswer outcome = co_await settled(
        context_.download.zuUser->putP(url(batch), MembershipRequest::body(memberships),
                                       ZuCentralUploadUtils::jsonOptions("PUT")));
    const MembershipRequest::Answer answer(outcome.isData() ? outcome[0] : Value());
    if (answer.isAlbumGone)
      co_await LostDocuments::checkOwnerP(context_, std::string(Document::kAlbum), batch.album);
    for (size_t i = 0; i < batch.assets.size(); i++) {
      const std::string& asset = batch.assets[i];
      const PendingUpload& membership = batch.memberships[i];
      auto refusal = std::ranges::find(answer.refused, asset, &MembershipRequest::Refusal::asset);
      if (answer.isAlbumGone) {
        co_await handleMissingP(membership, batch.album, asset);
      } else if (contains(answer.completed, asset)) {
        co_await handleCompletedP(membership);
      } else if (refusal != answer.refused.end()) {
        co_await handleRefusalP(membership, batch.album, *refusal);
      } else {
        postponeAll({membership}, outcome.body(), outcome.isRefusal());
      }
    }
  }

  Promise<void> handleCompletedP(PendingUpload membership) {
    markProgress(membership);
    Table overlay;
    Document::uploadedValues.set(overlay, Table());
    co_await changeP(membership.docId, overlay);
  }
  Promise<void> handleRefusalP(PendingUpload membership, std::string album,
                               MembershipRequest::Refusal refusal) {
    if (refusal.code == 1000) {
      co_await LostDocuments::checkOwnerP(context_, std::string(Document::kAsset), refusal.asset);
      co_await handleMissingP(membership, album, refusal.asset);
    } else if (refusal.code == 1002) {
      co_await handleExistingP(membership, refusal.existing);
    } else if (refusal.code == 1029) {
      co_await recreateP(membership, album, refusal.asset);
    } else {
      const Table moved =
          co_await bumpUploadWaveP(context_, std::string(Document::kAlbumAsset), membership.docId,
                                   HxZuSyncConstants::uploadOrderForDocType(Document::kAlbumAsset));
      postponeAll({{membership.docId, Document::changeCounter.in(moved).value_or(0)}},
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
  Promise<void> handleMissingP(PendingUpload membership, std::string albumId, std::string assetId) {
    const Table album = co_await documentP(context_, Document::kAlbum, albumId);
    const Table asset = co_await documentP(context_, Document::kAsset, assetId);
    auto hasGone = [](const Table& document) {
      return Document::isDeleted(document) || !Document::changeCounter.in(document);
    };
    if (!hasGone(album) && !hasGone(asset))
      co_return postponeAll({membership}, "A photo or its album isn't on the service yet",
                            /*isRefused=*/true);
    markProgress(membership);
    co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
  }

  /// Acts on a photo that the service already has in the album. Either another device has added it,
  /// or this device has removed it, which the service doesn't know yet, and added it again.
  Promise<void> handleExistingP(PendingUpload membership, Table existing) {
    markProgress(membership);
    co_await HxZuDownloadTask::receiveP(context_.download, Table::list({existing}),
                                        Document::kAlbumAsset);
    const std::string id = existing["_id"].toText();
    if (id == membership.docId) co_return;
    // The service's membership replaces the one of this device, as long as the user wants the photo
    // there.
    const Table wanted = co_await documentP(context_, Document::kAlbumAsset, membership.docId);
    const Table kept = co_await documentP(context_, Document::kAlbumAsset, id);
    if (!Document::isDeleted(wanted) && Document::isDeleted(kept))
      co_await changeP(id, {{"_deleted", Table{{"_delete", true}}}});
    co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
  }

  /// Acts on an id that the service uses for another membership: creates this one again with a new
  /// id.
  Promise<void> recreateP(PendingUpload membership, std::string album, std::string asset) {
    markProgress(membership);
    co_await deleteHereP(context_, Document::kAlbumAsset, membership.docId);
    Table overlay;
    AlbumAssetFields::album.set(overlay, album);
    AlbumAssetFields::asset.set(overlay, asset);
    co_await changeP(LkIdGenerator::uuidInLowercaseHex(), overlay);
  }

  const Context context_;
  const std::vector<Batch> batches_;
  bool mustEnd_ = false;  // the remaining batches have to be read again
};

/// Groups the rows by album. Each album's batches are sent one after another.
std::vector<std::vector<Batch>> batchesByAlbum(const Rows& rows) {
  std::vector<std::vector<Batch>> albums;
  for (auto [id, album, asset, status, counter] : rows.as<Text, Text, Text, Text, int64_t>()) {
    if (albums.empty() || albums.back().back().album != album) albums.emplace_back();
    std::vector<Batch>& batches = albums.back();
    // The response names photos, not memberships, so a batch can't contain two memberships of one
    // photo.
    if (batches.empty() || contains(batches.back().assets, asset))
      batches.push_back({std::string(album), status == "deleted", {}, {}});
    batches.back().memberships.push_back({std::string(id), counter});
    batches.back().assets.emplace_back(asset);
  }
  return albums;
}

}  // namespace

// If a change is postponed, later changes of the same photo in the same album wait for it, since
// their order matters.
constexpr const char* kNextMemberships = R"(
    SELECT docId, albumId, assetId, zuUploadStatus, changeCounter
    FROM zuUploadStatus AS membership
    WHERE%s AND docId NOT IN ( SELECT docId FROM TEMP_ids )
      AND NOT EXISTS(
        SELECT 1 FROM TEMP_ids CROSS JOIN zuUploadStatus AS earlier USING( docId )
        WHERE earlier.albumId == membership.albumId AND earlier.assetId == membership.assetId )
    ORDER BY albumId, changeCounter, zuUploadStatus LIMIT 50)";

Promise<bool> UploadQueues::processAlbumAssetQueueP(Context context, bool onlyRemovals) {
  // A removal names only the photo, so it undoes a later addition, too. So additions are sent last.
  if (!onlyRemovals && co_await processAlbumAssetQueueP(context, /*onlyRemovals=*/true))
    co_return true;
  // The "+" makes SQLite use the index of deletions, as there may be thousands of additions.
  const char* condition = onlyRemovals
                              ? " zuUploadStatus == 'deleted' AND +docType == 'album_asset'"
                              : " docType == 'album_asset' AND zuUploadStatus != 'deleted'";
  const Rows rows = co_await rowsP(context, formatText(kNextMemberships, condition));
  Table passes;
  for (std::vector<Batch>& batches : batchesByAlbum(rows))
    passes.append(make<AlbumPass>(context, std::move(batches)));
  co_await LkPromises::allP([](const Ref<AlbumPass>& pass) { return pass->runP(); }, passes,
                            kMaxParallel);
  co_return std::ranges::any_of(
      passes.items(), [](const Value& pass) { return pass.as<AlbumPass>()->madeProgress; });
}

}  // namespace talvo
