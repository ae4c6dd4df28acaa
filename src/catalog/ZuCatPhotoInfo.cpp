#include "catalog/ZuCatPhotoInfo.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogDocuments.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "images/LkImportUtils.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

using CatalogDocuments::editP;
using LkTableUtils::derefOpt;

void checkText(std::string_view text, const char* message) {
  if (text.empty()) throw Error("ZuCatalogService:" + std::string(message));
}

Promise<std::string> addExportP(Catalog& catalog, std::string photoId, Table record) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  auto fill = [&](const char* key, const Value& known) {
    if (record[key].isAbsent()) record.set(key, known);
  };
  fill("sha256", derefOpt(photo, "importSource", "sha256"));
  fill("userOrientation", derefOpt(photo, "develop", "userOrientation"));
  fill("developSettingsDigest", photo["develop"]);
  const std::string exportId = LkIdGenerator::uuidInLowercaseHex();
  co_await editP(catalog, Document::kAsset, photoId, {{"exports", Table{{exportId, record}}}});
  co_return exportId;
}

Promise<std::string> abuseAddressP(Catalog& catalog, std::string photoId,
                                   const AssetFields::Link* rendition) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  const auto href = rendition->href.in(photo);
  if (!href)
    co_return Outcome::error(
        "ZuCatalogService:abuseReportingUrlP Href for this rendition was not found in the payload");
  const std::string url =
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(*href, ZuCatalogUrls::baseServerUrl());
  const auto [body, info] = co_await catalog.zuUser().getP(url + "/abuse_report")->runUntilDoneP();
  const Value address = derefOpt(LkJsonDecoder::decodeWebSafeJson_stripNull(body), "links",
                                 "/rels/abuse_report", "href");
  if (!address.isText())
    co_return Outcome::error(
        "ZuCatalogService:abuseReportingUrlP Could not fetch the abuse reporting URL for this asset");
  co_return address.toText();
}

}  // namespace

Behavior<Value> ZuCatPhotoInfo::photoInfoB(Catalog& catalog, std::string_view photoId) {
  if (photoId.empty()) return Behavior<Value>(LkReactive::constantB());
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
    auto type = masterLink.contentType.in(photo);
    if (!type) type = contentType.in(photo);
    if (!type) type = "image/jpeg";
    const auto format =
        subtype.in(photo).value_or(HxZuContentTypes::isVideo(Value(*type)) ? "video" : "jpeg");
    if (LkImportUtils::canDevelopAsset(format, type)) return Outcome::data(true);
    return Outcome::data(false, "unsupportedFileType");
  }));
}

Running<std::string> ZuCatPhotoInfo::recordExportP(Catalog& catalog, const Export& exported) {
  checkText(exported.serviceId, "recordExportP: serviceId missing");
  checkText(exported.serviceName, "recordExportP: serviceName missing");
  checkText(exported.photoId, "recordExportP: photoId missing");
  const Table record{
      {"serviceId", exported.serviceId},
      {"serviceName", exported.serviceName},
      {"remoteId", exported.remoteId},
      {"url", exported.url},
      {"userId", exported.userId.value_or(catalog.zuUserId())},
      {"sha256", exported.sha256},
      {"exportedAtTime", exported.exportedAtTime.value_or(LkDate::timeInIso8601Format())},
      {"userOrientation", exported.userOrientation},
      {"developSettingsDigest", exported.developSettingsDigest}};
  return addExportP(catalog, exported.photoId, record);
}

Running<void> ZuCatPhotoInfo::setAssetCaptionP(Catalog& catalog, std::string_view assetId,
                                               std::string_view caption) {
  Table overlay;
  if (caption.empty()) {
    AssetFields::caption.remove(overlay);
  } else {
    AssetFields::caption.set(overlay, caption);
  }
  return editP(catalog, Document::kAsset, assetId, overlay);
}

Promise<Value> ZuCatPhotoInfo::getAssetCaptionP(Catalog& catalog, std::string_view assetId) {
  return photoInfoP(catalog, assetId)->mapDataP([](Table photo) -> Value {
    return AssetFields::caption.in(photo);
  });
}

Behavior<Value> ZuCatPhotoInfo::getAssetCaptionB(Catalog& catalog, std::string_view assetId) {
  return catalog.docStore()
      .fieldValueB(Document::kAsset, assetId, AssetFields::caption.path())
      ->mapB([](Value caption) { return caption; });
}

Promise<std::string> ZuCatPhotoInfo::abuseReportingUrlP(Catalog& catalog, std::string_view photoId,
                                                        std::string_view rendition) {
  checkText(photoId, "abuseReportingUrlP photoId must be a non-empty string");
  checkText(rendition, "abuseReportingUrlP rendition must be a non-empty string");
  if (rendition != "thumbnail" && rendition != "preview")
    throw Error(
        "ZuCatalogService:abuseReportingUrlP rendition did not specify a recognized rendition type");
  return abuseAddressP(
      catalog, std::string(photoId),
      rendition == "thumbnail" ? &AssetFields::thumbnailLink : &AssetFields::previewLink);
}

}  // namespace talvo
