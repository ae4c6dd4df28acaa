#include "catalog/ZuCatCopying.h"

#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuFilePaths.h"
#include "documents/AlbumFields.h"
#include "documents/AssetFields.h"
#include "transfers/AssetPicture.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

using namespace AssetFields;

/// When the photo came, when it was copied, and so on: "2013-01-21T09:29:38.392:2013-02-12...:X".
std::string copyChain(const Table& photo) {
  constexpr std::string_view kEnd = ":X";
  std::string chain(copyTimestamp.in(photo).value_or(importTimestamp.in(photo).value_or("")));
  if (chain.ends_with(kEnd)) chain.resize(chain.size() - kEnd.size());
  return chain + ":" + LkDate::timeInIso8601Format() + std::string(kEnd);
}

/// The device's file of the photo, as far as it is still good.
std::optional<std::string> originalOf(const Table& photo) {
  using namespace ZuCatalogUploadStatus;
  if (assetOriginalIsValid(photo))
    if (auto path = ZuCatHelperFns::findAndCorrectOriginalPath(photo)) return path;
  auto latest = latestOriginalFilePath.in(photo);
  if (!latest || !assetLatestOriginalIsValid(photo)) return std::nullopt;
  return checkAndCorrectLocalPath(std::string(*latest));
}

/// What the copy's document holds, but for its file.
Table copyOf(const Table& photo) {
  Table copy = photo.copy();
  for (const char* key :
       {"_changeCounter", "_conflict", "_docId", "_docType", "_id", "_zuMetadataUploadStatus",
        "_zuCentralRevisionId", "_serverProvidedMetadata", "favorites"})
    copy.set(key, {});
  copy.set("copied_from_href", latestRevisionLink.href.in(photo));
  copyTimestamp.set(copy, copyChain(photo));

  // Nothing of it has been sent, and no other device knows it.
  const Value& known = photo["_localOnly"];
  Table local = known.isTable() ? known.table().copy() : Table();
  for (const char* key :
       {"_uploadedValues", "_unansweredValues", "chunkedUpload", "localUrl", "latestOriginal",
        "originalFilePath", "original", "selected", "uploadWave", "proxy"})
    local.set(key, {});
  auto master = masterLink.href.in(photo);
  local.set("copyMasterFrom", master ? Value(*master) : Value(copyMasterFrom.in(photo)));
  copy.set("_localOnly", local);
  AssetPicture::markLookAsNew(copy);
  for (const AssetPicture* picture : AssetPicture::kRenditions)
    if (picture->fields.all.in(copy)) picture->markAsNew(copy);
  return copy;
}

/// What puts the copy into the albums of the photo.
Promise<Table> membershipsP(Catalog& catalog, const std::string& photoId, const std::string& copyId,
                            const std::string& onlyAlbum) {
  return catalog.indexStore()
      .queryP(
          "SELECT DISTINCT albumId FROM album_asset INNER JOIN albums ON album_asset.albumId == "
          "albums.id WHERE assetId == ?",
          {photoId})
      ->mapDataP([=](const Rows& albums) {
        Table edits;
        for (Row album : albums) {
          if (!onlyAlbum.empty() && album.text(0) != onlyAlbum) continue;
          Table membership;
          AlbumAssetFields::album.set(membership, album.text(0));
          AlbumAssetFields::asset.set(membership, copyId);
          edits.append(Table{{"docType", Document::kAlbumAsset},
                             {"docId", LkIdGenerator::uuidInLowercaseHex()},
                             {"overlay", membership}});
        }
        return edits;
      });
}

}  // namespace

Promise<std::string> ZuCatCopying::copyPhotoP(Catalog& catalog, std::string_view photoId,
                                              const Albums& albums) {
  auto copy = [=, catalog = Ref(&catalog), id = std::string(photoId)](Table photo) -> Resolution {
    Log& log = LkLogging::log("ZuCatalogService :: copyPhoto");
    log.debug("copyPhotoP\n\noriginal photo = %s", photo);
    auto path = originalOf(photo);
    if (!path && !masterLink.href.in(photo) && !copyMasterFrom.in(photo))
      return Outcome::error("originalNotFound");
    const std::string copyId = LkIdGenerator::uuidInLowercaseHex();
    Table document = copyOf(photo);
    std::optional<std::string> file;
    if (path) {
      // A file of its own: deleting or purging one photo leaves the other's original. The service
      // doesn't have it yet, so it may not lie where files are purged.
      const std::string folder = ZuFilePaths::originalsFolderForDate(
          catalog->originalsFolderDocuments(), captureDate.in(photo).value_or(""));
      Outcome named = LkFileUtils::mkdir(folder);
      if (named.isData())
        named = LkFileUtils::addUniqueName(
            *path, LkPathUtils::child(folder, LkPathUtils::leafName(*path)));
      if (named.isData()) {
        file = named[0].toText();
        originalFilePath.set(document, *file);
      } else if (!masterLink.href.in(photo) && !copyMasterFrom.in(photo)) {
        return named;
      }
    }
    log.debug("copyPhotoP\n\ndupe photo = %s", document);
    const Table edit{{"docType", Document::kAsset},
                     {"docId", copyId},
                     {"overlay", document},
                     {"addRevTimestamp", true}};
    // One write: who hears of a failure can try again, and gets one copy.
    return membershipsP(*catalog, id, copyId, albums.id)
        ->mapDataP([=](Table edits) {
          edits.append(edit);
          return catalog->docStore().applyOverlaysP(edits);
        })
        ->mapP([=](const Outcome& outcome) {
          if (outcome.isData()) return Outcome::data(copyId);
          if (file) (void)LkFileUtils::remove(*file);
          return outcome;
        });
  };
  return Promise<std::string>(ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP(copy))
      ->runUntilDoneP();
}

}  // namespace talvo
