/*
 * Finds, downloads and requests a photo's proxy, and uses the photo's document to remember where
 * the file is. A search for the path reads the document, checks the file on disk and, if that
 * fails and the caller allows it, downloads from the document's link. A request for a new proxy
 * posts to an address made from a template, then downloads from the same address. Both ways end in
 * downloadP, which writes the path and size back for the next search.
 */
#include "catalog/ZuCatProxies.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogDocuments.h"
#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuEpoch.h"
#include "core/LkLogging.h"
#include "documents/AssetFields.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace {

using namespace AssetFields;

/// Returns the proxy's path from the photo's document. The file may not exist any more.
std::optional<std::string> localPathOf(const Table& photo) {
  auto path = proxyFilePath.in(photo);
  if (!path) return std::nullopt;
  return ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*path));
}

/// Returns the proxy's path if the file still exists. The system may have deleted it from the
/// caches, and another photo with the same name may have its proxy there now. That one has another
/// size.
std::optional<std::string> existingFileOf(const Table& photo) {
  auto path = localPathOf(photo);
  const auto file = path ? LkFileUtils::fileAttributesAtPath(*path) : std::nullopt;
  // If the document has no size, the file is compared with its own size, so it is enough that it
  // exists.
  if (!file || file->fileSize != proxySize.in(photo).value_or(file->fileSize)) return std::nullopt;
  return path;
}

std::string absoluteUrl(std::string_view url) {
  return ZuCatalogUrls::checkForRelativeUrlAndAppendBase(url, ZuCatalogUrls::baseServerUrl());
}

// The id, document and address are copies, since the coroutine needs them after the download.
Promise<Value> downloadP(Catalog& catalog, std::string photoId, Table photo, std::string url,
                         PhotoFiles::Progress progress) {
  const auto [proxy, info] = co_await PhotoFiles::downloadP(catalog, url, progress);
  const Outcome saved = PhotoFiles::save(
      *proxy, PhotoFiles::pathIn(catalog.originalsFolderCaches(), photo, "_proxy.dng"));
  // The document is edited only after a successful save, so a failure doesn't leave it with the
  // path of a file that was never written.
  if (!saved.isData()) co_return saved;
  Table overlay;
  proxyFilePath.set(overlay, saved[0].toText());
  // This is the link in the document as it was read before the download. After a request for a new
  // proxy it can differ from `url`, or be absent.
  CatalogDocuments::setOrRemove(overlay, proxyZuUrl, proxyLink.href.in(photo));
  // existingFileOf compares the file with this size later.
  proxySize.set(overlay, static_cast<double>(proxy->view().size()));
  if (auto epoch = ZuEpoch::currentEpoch(catalog)) proxyEpoch.set(overlay, *epoch);
  // The edit isn't awaited: the path is returned as soon as the file is saved.
  CatalogDocuments::editP(catalog, Document::kAsset, photoId, overlay);
  co_return saved;
}

Promise<Value> pathP(Catalog& catalog, std::string photoId, PhotoFiles::Where where,
                     PhotoFiles::Progress progress) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  // A record without a change counter has no document behind it. This gives an absent path, not an
  // error.
  if (!Document::changeCounter.in(photo)) co_return Value();
  if (const auto path = existingFileOf(photo)) {
    HxZuRenditionServerUtils::touchRendition(catalog, photoId, "proxy");
    co_return *path;
  }
  // The order matters: a search on the device alone ends here with an absent path, while a missing
  // link is an error only if a download is allowed.
  if (where == PhotoFiles::Where::onDevice) co_return Value();
  const auto link = proxyLink.href.in(photo);
  if (!link) co_return Outcome::error("Proxy can not be found");
  co_return downloadP(catalog, photoId, photo, std::string(*link), progress);
}

}  // namespace

Promise<bool> ZuCatProxies::proxyAvailableP(Catalog& catalog, std::string_view photoId,
                                            Where where) {
  return ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP([where](Table photo) {
    // A proxy that fails this check counts as unavailable, even if its path is known.
    if (!ZuCatalogUploadStatus::assetProxyIsValid(photo)) return false;
    // Only looks for a recorded path and not at the disk, so the file itself may be gone.
    // proxyDataPathP does check the file.
    return localPathOf(photo) || (where == Where::anywhere && proxyLink.href.in(photo));
  });
}

PhotoFiles::RequestedFile ZuCatProxies::proxyDataPathP(Catalog& catalog, std::string_view photoId,
                                                       Where where) {
  if (photoId.empty()) return {ZuCatHelperFns::nilP(), ZuCatHelperFns::progressIncompleteB()};
  // The caller and the download share this object, so the caller can follow the download. It stays
  // at 0 of 1 if the file is already here.
  const PhotoFiles::Progress progress(0, 1);
  return {pathP(catalog, std::string(photoId), where, progress), progress};
}

Promise<Value> ZuCatProxies::requestZuGenerateProxyP(Catalog& catalog, std::string photoId) {
  if (photoId.empty()) co_return Value();
  Log& log = LkLogging::log("ZuCatalogService");
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  const auto pattern = proxyTemplate.in(photo);
  if (!pattern)
    co_return Outcome::error("No URL template available. Can't ask Zu to generate proxy.");
  // Each request puts a new id into the template, so it posts to an address of its own.
  const std::string url = absoluteUrl(
      ZuCatalogUrls::withId(*pattern, "{proxy_id}", LkIdGenerator::uuidInLowercaseHex()));
  log.debug("Attempting to POST %s", urlForLog(url));
  const ServiceAnswer answer =
      co_await catalog.zuUser().putP(url, {},
                                     {.requestMethod = "POST",
                                      .requestHeaders = {{"Content-Type", "image/dng"},
                                                         {"X-Proxy-Type", "2048"},
                                                         {"Accept", "application/json"}}});
  // Only 201, "Created", counts as success. Even a 200 ends here, with the body's text and the
  // answer's info in the error, and nothing is downloaded.
  if (answer.httpStatus != 201) {
    log.error("Unexpected result code %s on POST to %s\n\ndata = %s", answer.httpStatus,
              urlForLog(url), answer.body().toText());
    co_return Outcome("error", Values{answer.body().toText(), answer.info()});
  }
  // Uses the address just posted to, because the document was read before the new proxy was made.
  // The caller can't follow this progress.
  co_return downloadP(catalog, photoId, photo, url, PhotoFiles::Progress(0, 1));
}

}  // namespace talvo
