#include "extras/HxZuAlbumAssetUploader.h"

#include "accounts/ServiceAnswer.h"
#include "core/LkLogging.h"
#include "documents/AlbumFields.h"
#include "transfers/ZuCentralUploadUtils.h"

namespace talvo {

namespace {

constexpr int kAlbums = 4;        // that the query returns
constexpr int kTasks = 2;         // that run at the same time
constexpr double kBlackout = 20;  // seconds
constexpr int kMostPerTurn = 500;

/// Albums with pending memberships, of which the service has both the album and the asset.
constexpr const char* kAlbumsToSend =
    "SELECT DISTINCT pending.album FROM albumAssetUploads AS pending "
    "JOIN albumAssetUploads AS album ON pending.album == album.docId "
    "JOIN albumAssetUploads AS asset ON pending.asset == asset.docId "
    "ORDER BY pending.album LIMIT ?";
constexpr const char* kAssetsToSend =
    "SELECT pending.asset, pending.docId FROM albumAssetUploads AS pending "
    "JOIN albumAssetUploads AS asset ON pending.asset == asset.docId "
    "WHERE pending.album == ? ORDER BY pending.asset LIMIT ?";

Log& log() { return LkLogging::log("HxZuAlbumAssetUploader"); }

}  // namespace

void HxZuAlbumAssetUploadUtils::generateIndexSchema(HxIndexStoreSchema& schema) {
  constexpr Field<std::string_view> kSelf{"_serverProvidedMetadata", "links", "self", "href"};
  schema.addTable({.sql = "CREATE TABLE albumAssetUploads( type, album, asset )",
                   .map = [kSelf](const Table& document, Emit& emit) {
                     Log& log = LkLogging::log("HxZuAlbumAssetUploaderIndex");
                     log.debug("indexing %s", document);
                     const std::string_view type = Document::typeOf(document);
                     const bool isUploaded = kSelf.in(document).has_value();
                     if (type == Document::kAlbumAsset && !isUploaded) {
                       const auto album = AlbumAssetFields::album.in(document);
                       const auto asset = AlbumAssetFields::asset.in(document);
                       log.debug("emit not uploaded %s, %s, %s", type, album, asset);
                       emit(type, album, asset);
                     }
                     if ((type == Document::kAsset || type == Document::kAlbum) && isUploaded) {
                       log.debug("emit uploaded %s", type);
                       emit(type);
                     }
                   }});
}

HxZuAlbumAssetUploader::HxZuAlbumAssetUploader(const HxZuCatalog& catalog,
                                               const Ref<HxIndexStore>& index)
    : catalog_(catalog),
      index_(index),
      albums_(make<RowsToTry>(*index, kAlbumsToSend, kAlbums)),
      scheduler_(make<HxQueryDrivenWorkQueueScheduler>(
          albums_->rowsB(), kTasks, kBlackout, [this](const Table& row) {
            return uploadAssetsForAlbumP(std::string(row[1].text()))
                ->observeP([albums = albums_, row](const Outcome& outcome) {
                  albums->recordResult(row, outcome.isError());
                });
          })) {
  mustClose();
  addAsCloseTargetOf(index.get());
  addCloseTarget(scheduler_);
  addCloseTarget(albums_);
}

Promise<void> HxZuAlbumAssetUploader::uploadAssetsForAlbumP(std::string albumId) {
  const int most = kMostPerTurn + static_cast<int>(refused_.size());
  const Rows rows = co_await index_->queryP(kAssetsToSend, {albumId, most});
  const Memberships pending = pendingIn(rows);
  log().info("uploadAssetsForAlbumP computed assetAndDocIds = %s", rows);
  // All of them have been refused. The error lets other albums have their turn.
  if (pending.empty()) co_await Outcome::error("Nothing can be sent");
  for (size_t i = 0; i < pending.size(); i += MembershipRequest::kMost) {
    const auto begin = pending.begin() + static_cast<std::ptrdiff_t>(i);
    const size_t count = std::min(MembershipRequest::kMost, pending.size() - i);
    co_await sendP(albumId, {begin, begin + static_cast<std::ptrdiff_t>(count)});
  }
}

HxZuAlbumAssetUploader::Memberships HxZuAlbumAssetUploader::pendingIn(const Rows& rows) const {
  Memberships pending;
  for (auto [asset, id] : rows.as<std::string_view, std::string_view>())
    if (pending.size() < kMostPerTurn && !refused_.contains(std::string(id)))
      pending.push_back({std::string(id), std::string(asset)});
  return pending;
}

Promise<void> HxZuAlbumAssetUploader::sendP(std::string albumId, Memberships batch) {
  const auto [body, info] =
      co_await catalog_.putP(catalog_.catalogHref() + "/albums/" + albumId + "/assets",
                             MembershipRequest::body(batch), ZuCentralUploadUtils::jsonOptions());
  log().debug("Zu returned %s", ServiceAnswer({body, info}).httpStatus);
  const MembershipRequest::Answer answer{Value(body)};
  for (const auto& membership : batch) {
    auto isThis = [&](const auto& refusal) { return refusal.asset == membership.asset; };
    if (answer.isAlbumGone || std::ranges::any_of(answer.refused, isThis))
      refused_.insert(membership.id);
  }
}

LogSection HxZuAlbumAssetUploader::sendDiagnosticLogData() const {
  return {"Hx Zu AlbumAsset Uploader", "HxZuAlbumAssetUploader", 505, catalog_.describe()};
}

}  // namespace talvo
