#include "catalog/ZuCatProxies.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkLogging.h"
#include "documents/AssetFields.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

using namespace AssetFields;

/// The proxy's file as far as the document knows of one.
std::optional<std::string> localPathOf(const Table& photo) {
  auto path = proxyFilePath.in(photo);
  if (!path) return std::nullopt;
  return ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*path));
}

std::string absoluteUrl(std::string_view url) {
  return ZuCatalogUrls::checkForRelativeUrlAndAppendBase(url, ZuCatalogUrls::baseServerUrl());
}

Promise<Value> downloadP(const Ref<Catalog>& catalog, const std::string& photoId,
                         const Table& photo, const std::string& url,
                         const PhotoFiles::Progress& progress) {
  auto store = [=](const Ref<DataBlob>& proxy, const Table&) -> Resolution {
    Outcome saved = PhotoFiles::save(
        *proxy, PhotoFiles::pathIn(catalog->originalsFolderCaches(), photo, "_proxy.dng"));
    if (!saved.isData()) return saved;
    Table overlay;
    proxyFilePath.set(overlay, saved[0].toText());
    if (auto link = proxyLink.href.in(photo)) {
      proxyZuUrl.set(overlay, *link);
    } else {
      proxyZuUrl.remove(overlay);
    }
    proxySize.set(overlay, static_cast<double>(proxy->view().size()));
    if (auto epoch = HxZuRenditionServerUtils::currentEpoch(*catalog))
      proxyEpoch.set(overlay, *epoch);
    catalog->docStore().applyOverlayToDocumentP(
        {{"docType", Document::kAsset}, {"docId", photoId}, {"overlay", overlay}});
    return saved;
  };
  return Promise<Value>(
      AnyPromise(PhotoFiles::downloadP(*catalog, url, progress)->mapDataP(store)));
}

}  // namespace

Promise<bool> ZuCatProxies::proxyAvailableP(Catalog& catalog, std::string_view photoId,
                                            Where where) {
  return ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP([where](Table photo) {
    if (!ZuCatalogUploadStatus::assetProxyIsValid(photo)) return false;
    return localPathOf(photo) || (where == Where::anywhere && proxyLink.href.in(photo));
  });
}

PhotoFiles::Wanted ZuCatProxies::proxyDataPathP(Catalog& catalog, std::string_view photoId,
                                                Where where) {
  const PhotoFiles::Progress progress(0, 1);
  auto find = [=, catalog = Ref(&catalog), id = std::string(photoId)](Table photo) -> Resolution {
    if (photo.empty()) return Outcome::data(Value());
    if (auto path = localPathOf(photo); path && LkFileUtils::exists(*path)) {
      HxZuRenditionServerUtils::touchRendition(*catalog, id, "proxy");
      return Outcome::data(*path);
    }
    if (where == Where::onDevice) return Outcome::data(Value());
    auto link = proxyLink.href.in(photo);
    if (!link) return Outcome::error("Proxy can not be found");
    return downloadP(catalog, id, photo, std::string(*link), progress);
  };
  return {Promise<Value>(ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP(find)), progress};
}

Promise<Value> ZuCatProxies::requestZuGenerateProxyP(Catalog& catalog, std::string_view photoId) {
  auto generate = [catalog = Ref(&catalog), id = std::string(photoId)](Table photo) -> Resolution {
    auto pattern = proxyTemplate.in(photo);
    if (!pattern)
      return Outcome::error("No URL template available. Can't ask Zu to generate proxy.");
    const std::string url = absoluteUrl(
        ZuCatalogUrls::withId(*pattern, "{proxy_id}", LkIdGenerator::uuidInLowercaseHex()));
    LkLogging::log("ZuCatalogService").debug("Attempting to POST %s", urlForLog(url));
    return catalog->zuUser()
        .putP(url, {},
              {.requestMethod = "POST",
               .requestHeaders = {{"Content-Type", "image/dng"},
                                  {"X-Proxy-Type", "2048"},
                                  {"Accept", "application/json"}}})
        ->mapDataP([=](Ref<DataBlob> body, Table info) -> Resolution {
          if (const ServiceAnswer answer({body, info}); answer.httpStatus != 201) {
            LkLogging::log("ZuCatalogService")
                .error("Unexpected result code %s on POST to %s\n\ndata = %s", answer.httpStatus,
                       urlForLog(url), body->view());
            return Outcome::error(body->view(), info);
          }
          return downloadP(catalog, id, photo, url, PhotoFiles::Progress(0, 1));
        });
  };
  return Promise<Value>(ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP(generate));
}

}  // namespace talvo
