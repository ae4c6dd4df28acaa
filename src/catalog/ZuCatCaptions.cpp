/*
 * Writes captions as edits to the photo's document, and reads them once through the photo's info
 * or continuously from the document store.
 */
#include "catalog/ZuCatCaptions.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "documents/AssetFields.h"

namespace talvo {

Running<void> ZuCatCaptions::setAssetCaptionP(Catalog& catalog, std::string_view assetId,
                                              std::string_view caption) {
  // An empty caption becomes nullopt, which makes `setOrRemove` remove the field, so a photo
  // without a caption has none rather than an empty one.
  Table overlay;
  CatalogDocuments::setOrRemove(overlay, AssetFields::caption,
                                caption.empty() ? std::nullopt : std::optional(caption));
  return CatalogDocuments::editP(catalog, Document::kAsset, assetId, overlay);
}

Promise<Value> ZuCatCaptions::getAssetCaptionP(Catalog& catalog, std::string_view assetId) {
  return ZuCatPhotoInfo::photoInfoP(catalog, assetId)->mapDataP([](Table photo) -> Value {
    return AssetFields::caption.in(photo);
  });
}

Behavior<Value> ZuCatCaptions::getAssetCaptionB(Catalog& catalog, std::string_view assetId) {
  return catalog.docStore().fieldB(Document::kAsset, assetId, AssetFields::caption.path());
}

}  // namespace talvo
