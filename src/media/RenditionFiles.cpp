#include "media/RenditionFiles.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkLogging.h"
#include "images/LkJpegDecodeServiceEPInit.h"
#include "images/ZuReferenceDimension.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/cache/LkDataCache.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkData.h"

namespace talvo {

namespace {

using Stage = RenditionTimings::Stage;

Log& log() { return LkLogging::log("HxZuRenditionServer"); }

/// What the thread is downloading, by address: screens share it.
struct Downloads final : ModuleState {
  WeakRegistry<std::string, LkPromise> byUrl;
};

/// Which revision and rendition an address names, if it does.
struct Ids {
  std::string revision;
  std::string rendition;
};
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

std::string keyOf(const std::string& photoId, const AssetPicture& rendition) {
  return std::string(rendition.name) + ":" + photoId;
}

}  // namespace

RenditionFiles::RenditionFiles(Catalog& catalog,
                               std::shared_ptr<RenditionTimings> timings)
    : catalog_(&catalog), cache_(catalog.docStore().dataCache()), timings_(std::move(timings)) {}

HxWorkerThread& RenditionFiles::decoder() {
  struct State final : ModuleState {
    void letGo() override { worker = nullptr; }
    Ref<HxWorkerThread> worker = make<HxWorkerThread>(LkJpegDecodeServiceEPInit::kWorker);
  };
  return *Universe::current().state<State>().worker;
}

// Whether a rendition has to be fetched.

std::optional<RenditionFiles::Download> RenditionFiles::downloadFor(const Table& photo,
                                                                    const AssetPicture& rendition) {
  if (!rendition.isOnService(photo) || rendition.isToBeSent(photo)) return std::nullopt;
  const std::string_view url = *rendition.link.href.in(photo);
  const auto& has = rendition.fields;
  const auto revision = has.revId.in(photo), id = has.renditionId.in(photo);
  if (revision && id && has.md5.in(photo)) {
    // What the user has edited here is newer until the service has it.
    if (Document::metadataUploadStatus.in(photo) != "uploaded") return std::nullopt;
    const auto there = idsIn(url);
    if (!there || (there->revision == revision && there->rendition == id)) return std::nullopt;
  }
  return Download{
      ZuCatalogUrls::checkForRelativeUrlAndAppendBase(url, ZuCatalogUrls::baseServerUrl()),
      AssetFields::devSettingsLastSetAtRev.in(photo) == "reverted"};
}

AnyBehavior RenditionFiles::downloaderB(const std::string& photoId, const AssetPicture& rendition) {
  return catalog_->docStore()
      .docValueB(Document::kAsset, photoId)
      ->mapB([&rendition](Value document) {
        if (!document.isTable()) return Values{};
        const Table photo = document.table();
        const auto download = downloadFor(photo, rendition);
        if (!rendition.link.href.in(photo) && !rendition.fields.md5.in(photo))
          log().info("no image URL in doc data RN = %s\n\ndocValue = %s", rendition.name, photo);
        return download ? Values{download->url, download->wasReverted} : Values{};
      })
      ->mapSwitchB(
          [self = Ref(this), photoId, &rendition](std::optional<std::string> url,
                                                  std::optional<bool> wasReverted) -> AnyBehavior {
            if (!url) return LkReactive::constantB();
            return LkReactivePromiseBridge::promiseToBehavior(
                self->downloadP(photoId, rendition, {*url, wasReverted == true}), {false});
          });
}

AnyBehavior RenditionFiles::downloadedMd5B(const std::string& photoId,
                                           const AssetPicture& rendition, const Value& md5) {
  const VariableBehavior downloaded = LkReactive::variableB({md5});
  downloadedMd5s_.set(keyOf(photoId, rendition), downloaded.get());
  return downloaded;
}

// Downloads. One that nobody wants any longer is stopped; what has come is stored in any case.

Promise<Ref<DataBlob>> RenditionFiles::downloadP(const std::string& photoId,
                                                 const AssetPicture& rendition,
                                                 const Download& download) {
  using Jpeg = Promise<Ref<DataBlob>>;
  auto& running = Universe::current().state<Downloads>().byUrl;
  if (AnyPromise known = running.find(download.url); known && !known->isCanceled())
    return Jpeg(known);

  timings_->note(photoId, rendition.name, Stage::startDownload);
  const auto queue = &rendition == &AssetPicture::kThumbnail ? HxHttpClient::Queue::high
                                                             : HxHttpClient::Queue::low;
  AnyPromise jpeg =
      catalog_->zuUser()
          .getP(download.url, {}, queue)
          ->mapP([self = Ref(this), photoId, &rendition,
                  download](const Outcome& result) -> Resolution {
            ZuCatHelperFns::processHttpRequestResult(*self->catalog_, result);
            self->timings_->note(photoId, rendition.name, Stage::finishDownload);
            if (!result.isData() || &rendition == &kMaster) return result;
            return self->storeP(photoId, rendition, download, Ref(result[0].as<DataBlob>()));
          });
  running.set(download.url, jpeg.get());
  return Jpeg(jpeg);
}

void RenditionFiles::record(Table& overlay, const AssetPicture& rendition, const DataBlob& jpeg,
                            const std::string& md5) const {
  const auto& fields = rendition.fields;
  fields.md5.set(overlay, md5);
  fields.size.set(overlay, static_cast<double>(jpeg.view().size()));
  if (auto epoch = HxZuRenditionServerUtils::currentEpoch(*catalog_))
    fields.epoch.set(overlay, *epoch);
  if (auto size = ZuReferenceDimension::getReferenceDimensions(jpeg)) {
    fields.referenceWidth.set(overlay, size->width);
    fields.referenceHeight.set(overlay, size->height);
  }
}

Promise<Ref<DataBlob>> RenditionFiles::storeP(const std::string& photoId,
                                              const AssetPicture& rendition,
                                              const Download& download, const Ref<DataBlob>& jpeg) {
  // Once it is recorded, nobody would look for a better one.
  if (!ZuReferenceDimension::getReferenceDimensions(*jpeg))
    return Outcome::error("The image data could not be decoded");
  const std::string md5 = LkData::digest(*jpeg, "MD5");
  auto note = [=, self = Ref(this), &rendition](const Outcome& stored) -> Resolution {
    if (!stored.isData()) {
      log().error("failed to write %s data to cache for photo %s: %s", rendition.name, photoId,
                  stored.message());
      return Outcome::data(jpeg);
    }
    // Too late to record it: the purge takes it out again.
    if (self->catalog_->hasBeenOrWillBeClosed()) return Outcome::data(jpeg);
    Table overlay;
    self->record(overlay, rendition, *jpeg, md5);
    const auto ids = idsIn(download.url);
    if (ids) {
      rendition.fields.revId.set(overlay, ids->revision);
      rendition.fields.renditionId.set(overlay, ids->rendition);
      if (download.wasReverted) AssetFields::devSettingsLastSetAtRev.set(overlay, ids->revision);
    } else {
      rendition.fields.revId.remove(overlay);
      rendition.fields.renditionId.remove(overlay);
    }
    // The photo may have been edited meanwhile.
    return ZuCatPhotoInfo::photoInfoP(*self->catalog_, photoId)
        ->mapDataP([=, &rendition](const Table& photo) -> Resolution {
          if (rendition.isToBeSent(photo)) return Outcome::data(true);
          const auto& md5Now = rendition.fields.md5;
          return self->catalog_->docStore().applyOverlayToDocumentP(
              {{"docType", Document::kAsset},
               {"docId", photoId},
               {"overlay", overlay},
               {"onlyWhile", Table{{"field", md5Now.path()}, {"value", Value(md5Now.in(photo))}}}});
        })
        ->mapP([jpeg](const Outcome&) { return Outcome::data(jpeg); });
  };
  Promise<Ref<DataBlob>> stored(AnyPromise(cache_->putP(md5, jpeg)->mapP(note)));
  // Who shows the photo needn't wait for its document.
  if (auto shown = downloadedMd5s_.find(keyOf(photoId, rendition))) shown->set({md5});
  return stored->runUntilDoneP();
}

// Renditions that the data cache has lost.

void RenditionFiles::replaceMissing(const std::string& photoId, const AssetPicture& rendition,
                                    const std::string& md5) {
  log().warn(
      "rawGetDeviceImageB: cachedDataB for photo %s rendition %s MD5 %s was nil (cache miss)",
      photoId, rendition.name, md5);
  ZuCatPhotoInfo::photoInfoP(*catalog_, photoId)
      ->mapDataP([=, self = Ref(this), &rendition](Table photo) -> Resolution {
        const auto& fields = rendition.fields;
        if (fields.md5.in(photo) != md5) return Outcome::data(true);
        if (!rendition.isOnService(photo)) return self->remakeP(photoId, photo);
        Table overlay;  // without its record, the rendition is downloaded
        fields.all.remove(overlay);
        return self->catalog_->docStore().applyOverlayToDocumentP(
            {{"docType", Document::kAsset},
             {"docId", photoId},
             {"overlay", overlay},
             {"onlyWhile", Table{{"field", fields.md5.path()}, {"value", md5}}}});
      })
      ->runUntilDone();
}

Promise<void> RenditionFiles::remakeP(const std::string& photoId, const Table& photo) {
  const auto original = ZuCatHelperFns::findAndCorrectOriginalPath(photo);
  if (!original || !beingRemade_.insert(photoId).second) return Outcome::data(true);
  using Jpeg = Ref<DataBlob>;
  auto store = [=, self = Ref(this)](Jpeg thumbnail, Jpeg thumbnail2x, Jpeg preview) {
    Table overlay;
    AnyPromise stored = LkPromises::resolvedPromiseP(Outcome::data());
    for (const auto& [rendition, jpeg] : {std::pair(&AssetPicture::kThumbnail, thumbnail),
                                          {&AssetPicture::kThumbnail2x, thumbnail2x},
                                          {&AssetPicture::kPreview, preview}}) {
      if (rendition->isOnService(photo)) continue;
      const std::string md5 = LkData::digest(*jpeg, "MD5");
      self->record(overlay, *rendition, *jpeg, md5);
      stored = stored->mapDataP(self->cache_->putP(md5, jpeg));
    }
    return stored->mapDataP([=] {
      return self->catalog_->docStore().applyOverlayToDocumentP(
          {{"docType", Document::kAsset}, {"docId", photoId}, {"overlay", overlay}});
    });
  };
  return decoder()
      .requestP(LkJpegDecodeServiceEPInit::makeRenditions(
          *original, HxZuContentTypes::isVideo(AssetFields::contentType.in(photo)),
          photo["develop"].isTable() ? photo["develop"].table() : Table()))
      ->mapDataP(store)
      ->observeP([self = Ref(this), photoId](const Outcome& remade) {
        self->beingRemade_.erase(photoId);
        if (!remade.isData())
          log().error("renditions of photo %s can't be made again: %s", photoId, remade.message());
      });
}

// For those who share or export photos.

Promise<std::optional<Ref<DataBlob>>> RenditionFiles::encodedRenditionP(
    std::string_view photoId, const AssetPicture& rendition, bool asStored) {
  using Jpeg = Promise<std::optional<Ref<DataBlob>>>;
  if (photoId.empty()) return Outcome::data(Value());
  auto find = [self = Ref(this), id = std::string(photoId), &rendition,
               asStored](const Table& photo) -> Resolution {
    if (!Document::changeCounter.in(photo))
      return Outcome::error("encodedRenditionP: no document data available");
    if (const auto download = downloadFor(photo, rendition)) {
      auto downloaded = self->downloadP(id, rendition, *download);
      if (!asStored || &rendition == &kMaster) return downloaded;  // masters aren't stored
      return downloaded->mapDataP(
          [=, &rendition](const Ref<DataBlob>&) { return self->encodedRenditionP(id, rendition); });
    }
    const auto md5 = rendition.fields.md5.in(photo);
    if (!md5)
      return Outcome::error("encodedRendition: no rendition available either locally or on server");
    return self->cache_->getP(std::string(*md5));
  };
  return Jpeg(AnyPromise(ZuCatPhotoInfo::photoInfoP(*catalog_, photoId)->mapDataP(find)));
}

Promise<void> RenditionFiles::prepareForCopyP(const std::string& photoId) {
  auto fetch = [self = Ref(this), photoId](const AssetPicture& rendition) {
    return [=, &rendition] { return self->encodedRenditionP(photoId, rendition); };
  };
  auto inAnyCase = [](const Outcome&) { return Outcome::data(true); };
  return Promise<void>(fetch(AssetPicture::kPreview)()
                           ->mapP(inAnyCase)
                           ->mapDataP(fetch(AssetPicture::kThumbnail2x))
                           ->mapP(inAnyCase)
                           ->mapDataP(fetch(AssetPicture::kThumbnail))
                           ->mapDataP([](const Value&) { return true; }));
}

}  // namespace talvo
