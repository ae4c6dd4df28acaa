#include "catalog/ZuCatCopying.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuFilePaths.h"
#include "documents/AssetFields.h"
#include "transfers/AppFolders.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using namespace AssetFields;

/// Returns the times when the photo was imported and when it was copied, one after another:
/// "2013-01-21T09:29:38.392:2013-02-12...:X".
std::string copyChain(const Table& photo) {
  constexpr std::string_view kEnd = ":X";
  std::string chain(copyTimestamp.in(photo).value_or(importTimestamp.in(photo).value_or("")));
  if (chain.ends_with(kEnd)) chain.resize(chain.size() - kEnd.size());
  return chain + ":" + LkDate::timeInIso8601Format() + std::string(kEnd);
}

/// Returns the path of the photo's original on this device, if it is up to date.
std::optional<std::string> originalOf(const Table& photo) {
  using namespace ZuCatalogUploadStatus;
  if (assetOriginalIsValid(photo))
    if (auto path = ZuCatHelperFns::findAndCorrectOriginalPath(photo)) return path;
  auto latest = latestOriginalFilePath.in(photo);
  if (!latest || !assetLatestOriginalIsValid(photo)) return std::nullopt;
  return checkAndCorrectLocalPath(std::string(*latest));
}

/// Returns the content of the copy's document, without the path of its original.
Table copyOf(const Table& photo) {
  Table copy = ZuCatalogUploadStatus::contentForNewAsset(photo);
  copy.set("copied_from_href", latestRevisionLink.href.in(photo));
  copyTimestamp.set(copy, copyChain(photo));
  if (auto master = masterLink.href.in(photo)) copyMasterFrom.set(copy, *master);
  return copy;
}

constexpr const char* kAlbumsOf = R"(
    SELECT DISTINCT albumId FROM album_asset
    INNER JOIN albums ON albumId == albums.id
    WHERE assetId == ?)";

/// Resolves with the edits that add the copy to the photo's albums.
Promise<Table> membershipsP(Catalog& catalog, std::string photoId, std::string copyId,
                            std::string onlyAlbum) {
  const Rows albums = co_await catalog.indexStore().queryP(kAlbumsOf, {photoId});
  Table edits;
  for (auto [album] : albums.as<std::string_view>())
    if (onlyAlbum.empty() || album == onlyAlbum)
      edits.append(ZuCatAlbums::additionOf(copyId, album));
  co_return edits;
}

/// Gives the photo's original a second name, which belongs to the copy. So deleting or purging one
/// of the photos leaves the other's original. The new name is in the documents folder, where
/// nothing is purged, because the service doesn't have the copy's original yet.
Promise<std::string> linkOriginalP(Catalog& catalog, Table photo, std::string path) {
  const std::string folder = ZuFilePaths::originalsFolderForDate(
      catalog.originalsFolderDocuments(), captureDate.in(photo).value_or(""));
  co_await LkFileUtils::mkdir(folder);
  HxIndexStore& index = catalog.indexStore();
  const std::string target = LkPathUtils::child(folder, LkPathUtils::leafName(path));
  co_return AppFolders::writeP(
      index, target, [path](const auto& free) { return LkFileUtils::addUniqueName(path, free); });
}

}  // namespace

Running<std::string> ZuCatCopying::copyPhotoP(Catalog& catalog, std::string photoId,
                                              Albums albums) {
  Log& log = LkLogging::log("ZuCatalogService :: copyPhoto");
  const Table photo = co_await CatalogDocuments::documentP(catalog, Document::kAsset, photoId);
  log.debug("copyPhotoP\n\noriginal photo = %s", photo);
  const auto path = originalOf(photo);
  const bool isOnService = masterLink.href.in(photo) || copyMasterFrom.in(photo);
  if (Document::isDeleted(photo) || (!path && !isOnService))
    co_return Outcome::error("originalNotFound");

  const std::string copyId = LkIdGenerator::uuidInLowercaseHex();
  const Table memberships = co_await membershipsP(catalog, photoId, copyId, albums.id);
  Table copy = copyOf(photo);
  std::optional<std::string> file;
  if (path) {
    const Outcome named = co_await settled(linkOriginalP(catalog, photo, *path));
    if (!named.isData() && !isOnService) co_return named;
    if (named.isData()) {
      file = named[0].toText();
      originalFilePath.set(copy, *file);
      original.isInCacheFolder.set(copy, false);  // tells others that the path is taken
    }
  }
  log.debug("copyPhotoP\n\ndupe photo = %s", copy);
  Table edit = CatalogDocuments::editOf(Document::kAsset, copyId, copy);
  edit.set("addRevTimestamp", true);
  // The copy and its album memberships are one write. So if it fails, the user can try again
  // without getting two copies.
  Table edits = Table::list({edit});
  for (const Value& membership : memberships.items()) edits.append(membership);
  const Outcome written = co_await settled(catalog.docStore().applyOverlaysP(edits));
  if (!written.isData()) {
    if (file) (void)LkFileUtils::remove(*file);
    co_return written;
  }
  co_return copyId;
}

}  // namespace talvo
