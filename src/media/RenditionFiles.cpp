/*
 * Brings renditions from the service into the data cache and keeps the photo's document in step
 * with them. The document drives this: urlToDownload compares its record of a rendition with the
 * service's link, and storeP writes a downloaded JPEG to the cache before it updates that record.
 * Screens follow the document through downloaderB and retry after failures, whereas
 * encodedRenditionP looks once and passes a failure on. Overlays are applied only while the
 * document has the MD5 that they were based on, so an edit made meanwhile wins.
 */
#include "media/RenditionFiles.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuEpoch.h"
#include "core/LkLogging.h"
#include "images/Jpeg.h"
#include "images/LkJpegDecodeServiceEPInit.h"
#include "media/OriginalFiles.h"
#include "reactive/HxTimer_promises.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/MissingPictures.h"
#include "util/LkData.h"

namespace talvo {

namespace {

using Stage = RenditionTimings::Stage;

Log& log() { return LkLogging::log("HxZuRenditionServer"); }

/// The ids of the revision and of the rendition in a URL.
struct Ids {
  std::string revision;
  std::string rendition;
};
// Reads the URL backwards, because the ids are at its end. From "/12ab/renditions/9f" the first
// takeHex cuts off "9f", then kBetween is removed, and the second takeHex yields "12ab". If the
// last character isn't a lower-case hex digit, the result is std::nullopt.
std::optional<Ids> idsIn(std::string_view url) {
  constexpr std::string_view kBetween = "/renditions/";
  auto takeHex = [&] {
    size_t begin = url.size();
    while (begin > 0 &&
           std::string_view("0123456789abcdef").find(url[begin - 1]) != std::string_view::npos)
      begin--;
    std::string id(url.substr(begin));
    url = url.substr(0, begin);
    return id;
  };
  Ids ids;
  ids.rendition = takeHex();
  if (ids.rendition.empty() || !url.ends_with(kBetween)) return std::nullopt;
  url.remove_suffix(kBetween.size());
  ids.revision = takeHex();
  return ids.revision.empty() ? std::nullopt : std::optional(ids);
}

}  // namespace

RenditionFiles::RenditionFiles(Catalog& catalog, const Ref<RenditionMd5s>& md5s,
                               std::shared_ptr<RenditionTimings> timings)
    : catalog_(&catalog),
      cache_(catalog.docStore().dataCache()),
      md5s_(md5s),
      timings_(std::move(timings)) {}

HxWorkerThread& RenditionFiles::decoder() {
  struct State final : ModuleState {
    void releaseObjects() override { worker = nullptr; }
    Ref<HxWorkerThread> worker = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
  };
  return *Universe::current().state<State>().worker;
}

// Deciding whether a rendition has to be downloaded.

std::optional<std::string> RenditionFiles::urlToDownload(const Table& photo,
                                                         const AssetPicture& rendition) {
  // The link is dereferenced below without a test, which relies on isOnService. A rendition that
  // is still to be sent mustn't be replaced by the service's older one.
  if (!rendition.isOnService(photo) || rendition.state(photo) == AssetPicture::State::toBeSent)
    return std::nullopt;
  const std::string_view url = *rendition.link.href.in(photo);
  const auto& has = rendition.fields;
  const auto revision = has.revId.in(photo), id = has.renditionId.in(photo);
  // Without a complete record there is nothing to compare, and the rendition is downloaded.
  // replaceMissingP relies on that when it removes the record.
  if (revision && id && has.md5.in(photo)) {
    // Until the service has the user's edits, the rendition on this device is newer.
    if (Document::metadataUploadStatus.in(photo) != "uploaded") return std::nullopt;
    // With "12ab" and "9f" recorded, a link to "/12ab/renditions/9f" needs no download, but one to
    // "/34cd/renditions/9f" does. If the link has no readable ids, the stored JPEG stays in use.
    const auto there = idsIn(url);
    if (!there || (there->revision == revision && there->rendition == id)) return std::nullopt;
  }
  return ZuCatalogUrls::checkForRelativeUrlAndAppendBase(url, ZuCatalogUrls::baseServerUrl());
}

// The lambdas keep a reference to `rendition`, so it has to outlive the behaviour, as constants
// such as AssetPicture::kPreview do.
Behavior<std::optional<Ref<DataBlob>>> RenditionFiles::downloaderB(const std::string& photoId,
                                                                   const AssetPicture& rendition) {
  using Jpeg = Behavior<std::optional<Ref<DataBlob>>>;
  return catalog_->docStore()
      .docValueB(Document::kAsset, photoId)
      ->mapB([&rendition](const Table& photo) {
        if (!rendition.link.href.in(photo) && !rendition.fields.md5.in(photo))
          log().info("no image URL in doc data RN = %s\n\ndocValue = %s", rendition.name, photo);
        return urlToDownload(photo, rendition);
      })
      ->mapSwitchB([self = Ref(this), photoId, &rendition](const std::optional<std::string>& url) {
        if (!url) return Jpeg(LkReactive::constantB());
        return Jpeg(LkReactivePromiseBridge::promiseToBehavior(
            self->downloadWithRetriesP(photoId, &rendition, *url)));
      });
}

/// Downloads a rendition for a screen that keeps showing the photo. After a failure it retries,
/// with longer and longer pauses.
Promise<Ref<DataBlob>> RenditionFiles::downloadWithRetriesP(std::string photoId,
                                                            const AssetPicture* rendition,
                                                            std::string url) {
  // The pauses are 5, 10, 20 and from then on 30 seconds. The number of attempts has no limit.
  constexpr double kShortestPause = 5, kLongestPause = 30;  // seconds
  for (double pause = kShortestPause;; pause = std::min(2 * pause, kLongestPause)) {
    const Outcome jpeg = co_await settled(downloadP(photoId, *rendition, url));
    if (!jpeg.isError()) co_return jpeg;
    co_await HxTimer::afterDelayP(pause);
  }
}

// Downloads. A download stops when nobody needs it any longer. A JPEG that has arrived is always
// stored.

Promise<Ref<DataBlob>> RenditionFiles::downloadP(const std::string& photoId,
                                                 const AssetPicture& rendition,
                                                 const std::string& url) {
  // Requests for the same URL share a download that is running or has succeeded. A failed one is
  // passed over even if somebody still holds it, or else downloadWithRetriesP would get the same
  // failure each time.
  if (AnyPromise known = downloads_.find(url);
      known && (!known->isResolved() || known->outcome().isData()))
    return Promise<Ref<DataBlob>>(known);
  const auto jpeg = fetchP(photoId, &rendition, url);
  downloads_.set(url, jpeg.get());
  return jpeg;
}

Promise<Ref<DataBlob>> RenditionFiles::fetchP(std::string photoId, const AssetPicture* rendition,
                                              std::string url) {
  timings_->recordStage(photoId, rendition->name, Stage::startDownload);
  // Renditions are told apart by address here and below, so callers have to pass the constants
  // themselves and not copies.
  const auto queue =
      rendition == &AssetPicture::kThumbnail ? HxHttpClient::Queue::high : HxHttpClient::Queue::low;
  const Outcome result = co_await settled(catalog_->zuUser().getP(url, {}, queue));
  ZuCatHelperFns::processHttpRequestResult(*catalog_, result);
  timings_->recordStage(photoId, rendition->name, Stage::finishDownload);
  if (!result.isData()) co_return result;
  const Ref<DataBlob> jpeg(result[0].as<DataBlob>());
  if (rendition == &kMaster) co_return jpeg;
  // A JPEG that was damaged or cut off on its way must not be stored: nobody would download the
  // rendition again.
  if (!Jpeg::isWhole(jpeg->view())) co_return Outcome::error("The image data is incomplete");
  co_return storeP(photoId, rendition, url, jpeg);
}

Running<Ref<DataBlob>> RenditionFiles::storeP(std::string photoId, const AssetPicture* rendition,
                                              std::string url, Ref<DataBlob> jpeg) {
  const std::string md5 = LkData::digest(*jpeg, "MD5");
  // The write is started first but awaited only after the MD5 has been passed on, so screens
  // needn't wait for it to finish.
  const auto storing = cache_->putP(md5, jpeg);
  // Screens can show the picture before the document is updated.
  md5s_->setDownloaded(*rendition, photoId, md5);
  const Outcome stored = co_await settled(storing);
  if (!stored.isData())
    log().error("failed to write %s data to cache for photo %s: %s", rendition->name, photoId,
                stored.message());
  // After a failure, or when the catalog has closed, the document can't be updated. The purge agent
  // later removes the JPEG from the data cache.
  if (!stored.isData() || catalog_->hasBeenOrWillBeClosed()) co_return jpeg;
  Table overlay;
  MissingPictures::describe(overlay, *rendition, *jpeg, md5, ZuEpoch::currentEpoch(*catalog_));
  // The ids come from the URL that was downloaded and not from the document, whose link may have
  // changed meanwhile. In that case the recorded ids differ from the new link, and urlToDownload
  // asks for the newer rendition.
  if (const auto ids = idsIn(url)) {
    rendition->fields.revId.set(overlay, ids->revision);
    rendition->fields.renditionId.set(overlay, ids->rendition);
  } else {
    rendition->fields.revId.remove(overlay);
    rendition->fields.renditionId.remove(overlay);
  }
  // The photo may have been edited meanwhile, or the catalog closed.
  const Outcome read = co_await settled(ZuCatPhotoInfo::photoInfoP(*catalog_, photoId));
  if (!read.isData() || catalog_->hasBeenOrWillBeClosed()) co_return jpeg;
  // The MD5 read here becomes the condition of the update. If an edit changes it between this read
  // and the write, the overlay isn't applied.
  const Table photo = read[0].table();
  if (rendition->state(photo) != AssetPicture::State::toBeSent)
    (void)co_await settled(
        applyIfUnchangedP(photoId, *rendition, Value(rendition->fields.md5.in(photo)), overlay));
  co_return jpeg;
}

// Renditions that the data cache has lost.

Running<void> RenditionFiles::replaceMissingP(std::string photoId, const AssetPicture* rendition,
                                              std::string md5) {
  log().warn(
      "rawGetDeviceImageB: cachedDataB for photo %s rendition %s MD5 %s was nil (cache miss)",
      photoId, rendition->name, md5);
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(*catalog_, photoId);
  if (rendition->fields.md5.in(photo) != md5) co_return;
  // If this rendition hasn't been uploaded, the service may only have one from before the last
  // edit.
  if (const auto original = existingFileOf(photo, kBaseOriginal);
      original && !rendition->isReplaceable(photo)) {
    // Entries are by photo, because createP isn't told which rendition is missing. If the
    // thumbnail and the preview are missed at once, the second call ends here.
    if (!beingRemade_.insert(photoId).second) co_return;
    const Outcome remade = co_await settled(MissingPictures::createP(
        Ref(&catalog_->docStore()), photoId, photo, *original, ZuEpoch::currentEpoch(*catalog_)));
    // Thanks to settled, this is reached after a failure as well. Otherwise the photo's later
    // calls would all end at the check above.
    beingRemade_.erase(photoId);
    if (!remade.isData())
      log().error("renditions of photo %s can't be made again: %s", photoId, remade.message());
  } else if (rendition->isOnService(photo)) {
    // Also reached if the rendition isn't replaceable but there is no original file. Then the
    // service's JPEG is the only source left, even if it's from before the last edit.
    Table overlay;  // without its record, the rendition is downloaded
    rendition->fields.all.remove(overlay);
    co_await applyIfUnchangedP(photoId, *rendition, md5, overlay);
  }
}

Running<void> RenditionFiles::applyIfUnchangedP(const std::string& photoId,
                                                const AssetPicture& rendition, const Value& md5,
                                                const Table& overlay) const {
  // The condition travels with the overlay instead of being tested here, since the document could
  // change between a test and the write.
  return catalog_->docStore().applyOverlayToDocumentP(
      {{"docType", Document::kAsset},
       {"docId", photoId},
       {"overlay", overlay},
       {"onlyWhile", Table{{"field", rendition.fields.md5.path()}, {"value", md5}}}});
}

// For sharing and exporting photos.

Promise<std::optional<Ref<DataBlob>>> RenditionFiles::encodedRenditionP(
    std::string photoId, const AssetPicture* rendition, bool asStored) {
  if (photoId.empty()) co_return Outcome::data(Value());
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(*catalog_, photoId);
  if (!Document::changeCounter.in(photo))
    co_return Outcome::error("encodedRenditionP: no document data available");
  // A download that is due comes first. If it fails, the call fails, even if the cache holds an
  // older JPEG.
  if (const auto url = urlToDownload(photo, *rendition)) {
    const Ref<DataBlob> jpeg = co_await downloadP(photoId, *rendition, *url);
    if (!asStored || rendition == &kMaster) co_return jpeg;  // masters aren't stored
    // Reads the document afresh, which may name another JPEG by now. `asStored` is false in this
    // second call, so it can't lead to a third.
    co_return encodedRenditionP(photoId, rendition);
  }
  const auto md5 = rendition->fields.md5.in(photo);
  if (!md5)
    co_return Outcome::error(
        "encodedRendition: no rendition available either locally or on server");
  co_return cache_->getP(std::string(*md5));
}

Promise<void> RenditionFiles::prepareForCopyP(std::string photoId) {
  (void)co_await settled(encodedRenditionP(photoId, &AssetPicture::kPreview));
  (void)co_await settled(encodedRenditionP(photoId, &AssetPicture::kThumbnail2x));
  // The JPEGs are dropped, since the calls serve only to get them stored. A failure reaches the
  // caller only from this last one.
  co_await encodedRenditionP(photoId, &AssetPicture::kThumbnail);
}

}  // namespace talvo
