/*
 * Gives a photo's document as a behavior that follows it or as a promise, and works out from the
 * document a content type and format by which LkImportUtils decides whether the photo can be
 * edited.
 */
#include "catalog/ZuCatPhotoInfo.h"

#include "catalog/CatalogDocuments.h"
#include "documents/AssetFields.h"
#include "images/LkImportUtils.h"
#include "transfers/HxZuContentTypes.h"

namespace talvo {

Behavior<std::optional<Table>> ZuCatPhotoInfo::photoInfoB(Catalog& catalog,
                                                          std::string_view photoId) {
  if (photoId.empty()) return Behavior<std::optional<Table>>(LkReactive::constantB());
  return catalog.docStore().docValueB(Document::kAsset, photoId)->mapB([](Value photo) {
    return photo;
  });
}

Promise<Table> ZuCatPhotoInfo::photoInfoP(Catalog& catalog, std::string_view photoId) {
  return CatalogDocuments::documentP(catalog, Document::kAsset, photoId);
}

Promise<bool, Value> ZuCatPhotoInfo::canDevelopP(Catalog& catalog, std::string_view photoId) {
  return Promise<bool, Value>(photoInfoP(catalog, photoId)->mapDataP([](Table photo) {
    using namespace AssetFields;
    // The master's type goes before the photo's own. With neither type nor a subtype, the photo is
    // judged as "image/jpeg" with the format "jpeg".
    auto type = masterLink.contentType.in(photo);
    if (!type) type = contentType.in(photo);
    if (!type) type = "image/jpeg";
    // A recorded subtype wins. Otherwise the type decides, so "video/mp4" gives "video".
    const auto format =
        subtype.in(photo).value_or(HxZuContentTypes::isVideo(Value(*type)) ? "video" : "jpeg");
    if (LkImportUtils::canDevelopAsset(format, type)) return Outcome::data(true);
    return Outcome::data(false, "unsupportedFileType");
  }));
}

}  // namespace talvo
