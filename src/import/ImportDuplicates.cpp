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
  const Table asset = co_await ZuCatPhotoInfo::photoInfoP(catalog, assetId);
  const bool isCached = AssetFields::original.isInCacheFolder.in(asset) == true;
  if (!Document::changeCounter.in(asset) || (!isCached && existingFileOf(asset, kBaseOriginal)))
    co_return true;
  if (!AssetPicture::isOriginalLostThere(asset) &&
      co_await isOnServiceNowP(Ref(&catalog.zuUser()), documents, asset, &kBaseOriginal))
    co_return true;
  // The file may have been moved after its path was read.
  const Table now = co_await ZuCatPhotoInfo::photoInfoP(catalog, assetId);
  if (!existingFileOf(now, kBaseOriginal)) co_return false;
  co_await moveOriginalP(documents, catalog.indexStore(), now, kBaseOriginal,
                         OriginalsPlace::documents);
  co_return true;
}

Promise<void> ImportDuplicates::restoreOrDiscardP(Catalog& catalog, ImportItem item,
                                                  ZuCatImport::NewPhoto photo, std::string assetId,
                                                  bool isOriginalLost) {
  // After an import, users may delete their own copy, so the catalog must have the original. (A
  // phone's library keeps its copy.)
  if (isOriginalLost || (!item.isAutoImported && !co_await secureOriginalP(catalog, assetId))) {
    co_await ZuCatImport::restoreOriginalP(catalog, assetId, photo);
  } else if (!photo.alreadyCopiedPath.empty()) {
    (void)LkFileUtils::remove(photo.alreadyCopiedPath);
  }
  if (!item.isAutoImported) {
    // If the next sync reports that another device deleted the photo before this time, or a moment
    // later, the original is kept as a new photo.
    Table overlay;
    AssetFields::importedAgain.set(overlay, LkDate::timeInIso8601Format());
    co_await catalog.docStore().editP(Document::kAsset, assetId, overlay);
  }
  // The next automatic import can skip this item.
  if (item.isAutoImported && !isOriginalLost)
    ZuCatImport::recordAutoImportUrl(catalog, item.source());
}

}  // namespace talvo
