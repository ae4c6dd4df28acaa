#include "import/ImportDuplicates.h"

#include "catalog/ZuCatPhotoInfo.h"
#include "media/OriginalFiles.h"
#include "transfers/AssetPicture.h"
#include "util/LkDate.h"
#include "util/LkFileUtils.h"

namespace talvo {

Promise<Value, Value> ImportDuplicates::findP(Catalog& catalog, const ImportItem& item,
                                              std::string_view sha256) {
  return item.isAutoImported ? ZuCatImport::hasAutoImportedPhotoWithSha256P(catalog, sha256)
                             : ZuCatImport::hasPhotoBySha256P(catalog, sha256);
}

Promise<bool> ImportDuplicates::secureOriginalP(Catalog& catalog, std::string assetId) {
  const Ref<DocumentStore> documents(&catalog.docStore());
  Table asset = co_await ZuCatPhotoInfo::photoInfoP(catalog, assetId);
  if (!Document::changeCounter.in(asset)) co_return false;
  // If the next sync reports that another device deleted the photo before this time, or a moment
  // later, the original is kept as a new photo.
  Table overlay;
  AssetFields::importedAgain.set(overlay, LkDate::timeInIso8601Format());
  co_await documents->editP(Document::kAsset, assetId, overlay);
  if (!existingFileOf(asset, kBaseOriginal)) {
    if (!AssetPicture::isOriginalLostThere(asset) &&
        co_await isOnServiceNowP(Ref(&catalog.zuUser()), documents, asset, &kBaseOriginal))
      co_return true;
    // The file may have been moved after its path was read.
    asset = co_await ZuCatPhotoInfo::photoInfoP(catalog, assetId);
    if (!existingFileOf(asset, kBaseOriginal)) co_return false;
  }
  if (AssetFields::original.isInCacheFolder.in(asset) == true)
    co_await moveOriginalP(documents, catalog.indexStore(), asset, kBaseOriginal,
                           OriginalsPlace::documents);
  co_return true;
}

Promise<void> ImportDuplicates::restoreOrDiscardP(Catalog& catalog, ImportItem item,
                                                  ZuCatImport::NewPhoto photo, std::string assetId,
                                                  bool isOriginalLost) {
  // After an import, users may delete their own copy, so the catalog must have the original. (A
  // phone's library keeps its copy.)
  const bool isSecure = item.isAutoImported || co_await secureOriginalP(catalog, assetId);
  if (isOriginalLost || !isSecure) {
    co_await ZuCatImport::restoreOriginalP(catalog, assetId, photo);
  } else if (!photo.alreadyCopiedPath.empty()) {
    (void)LkFileUtils::remove(photo.alreadyCopiedPath);
  }
  // The next automatic import can skip this item.
  if (item.isAutoImported && !isOriginalLost)
    ZuCatImport::recordAutoImportUrl(catalog, item.source());
}

}  // namespace talvo
