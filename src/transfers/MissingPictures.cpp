/*
 * Renders a photo's original into three JPEGs on a worker, stores them in the data cache under
 * their MD5 digests, and then points the photo's document to them. `createP` builds a conditional
 * edit for each picture that it keeps, and `describe` fills in the fields that follow from the
 * JPEG itself.
 */
#include "transfers/MissingPictures.h"

#include "images/LkJpegDecodeServiceEPInit.h"
#include "images/ZuReferenceDimension.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/workers/HxWorkerThread.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkData.h"

namespace talvo {

void MissingPictures::describe(Table& overlay, const AssetPicture& rendition, const DataBlob& jpeg,
                               const std::string& md5, std::optional<int64_t> epoch) {
  const auto& fields = rendition.fields;
  fields.md5.set(overlay, md5);
  fields.size.set(overlay, static_cast<double>(jpeg.view().size()));
  if (epoch) fields.epoch.set(overlay, *epoch);
  // If no dimensions can be read from the JPEG, the overlay leaves both fields as they are.
  if (auto size = ZuReferenceDimension::getReferenceDimensions(jpeg)) {
    fields.referenceWidth.set(overlay, size->width);
    fields.referenceHeight.set(overlay, size->height);
  }
}

Promise<void> MissingPictures::createP(Ref<DocumentStore> store, std::string photoId, Table photo,
                                       std::string original, std::optional<int64_t> epoch) {
  const auto worker = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
  const auto [thumbnail, thumbnail2x, preview] =
      co_await worker->requestP(LkJpegDecodeServiceEPInit::makeRenditions(
          original, HxZuContentTypes::isVideo(AssetFields::contentType.in(photo)),
          photo["develop"].tableOrEmpty()));
  Table blobs, edits;
  for (const auto& [rendition, jpeg] : {std::pair(&AssetPicture::kThumbnail, thumbnail),
                                        {&AssetPicture::kThumbnail2x, thumbnail2x},
                                        {&AssetPicture::kPreview, preview}}) {
    if (rendition->isReplaceable(photo)) continue;
    const std::string md5 = LkData::digest(*jpeg, "MD5");
    // The digest is the key, so identical pictures share one entry.
    blobs.set(md5, jpeg);
    Table overlay;
    if (!rendition->fields.revId.in(photo)) rendition->markAsNew(overlay);
    describe(overlay, *rendition, *jpeg, md5, epoch);
    // The service doesn't have to create this rendition any more.
    const auto& request = rendition->fields.zuUpdateRendition;
    if (request.in(photo)) request.remove(overlay);
    // The user may have edited the photo meanwhile. Then its renditions show the new look.
    const auto& field = rendition->fields.md5;
    // Each edit has its own condition, based on `photo` as the caller read it. If that had digest
    // A and the document has B by now, this edit doesn't apply and B stays.
    edits.append(Table{{"docType", Document::kAsset},
                       {"docId", photoId},
                       {"overlay", overlay},
                       {"onlyWhile", Table{{"field", field.path()}, {"value", field.in(photo)}}}});
  }
  // The cache comes first. In the other order, a failure in between would leave the document
  // naming a digest without data.
  co_await store->dataCache()->putAllP(blobs);
  co_await store->applyOverlaysP(edits);
}

}  // namespace talvo
