#include "media/ZuCatOriginals.h"

#include "accounts/ServiceAnswer.h"
#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "core/LkLogging.h"
#include "documents/AssetFields.h"
#include "media/HxZuFileLock.h"
#include "media/OriginalFiles.h"
#include "media/ZuOriginalsRecovery.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

using PhotoFiles::Progress;
using PhotoFiles::Wanted;
using ZuCatalogUploadStatus::assetLatestOriginalIsValid;
using ZuCatalogUploadStatus::assetOriginalIsValid;
using ZuCatOriginals::Where;
using namespace AssetFields;

/// What a catalog is downloading, by kind and photo: who asks meanwhile shares the file.
struct Downloads {
  WeakRegistry<std::string, LkPromise> paths;
  WeakRegistry<std::string, BehaviorNode> progress;
};

Log& log() { return LkLogging::log("ZuCatalogService :: download original"); }

/// Where the service has the latest original. A copy that it hasn't made yet has that of the photo
/// from which it was copied.
std::optional<Text> latestUrl(const Table& photo) {
  const auto url = masterLink.href.in(photo);
  return url ? url : copyMasterFrom.in(photo);
}

/// A download of one photo's original.
struct Download {
  Ref<Catalog> catalog;
  std::string photoId;
  Table photo;  // as it was when the download began
  const OriginalKind& kind;
  std::string url;
  Value recordedUrl;  // may be absent

  Promise<void> noteP(const Table& overlay, bool onlyIfUnchanged) const {
    Table edit{{"docType", Document::kAsset}, {"docId", photoId}, {"overlay", overlay}};
    if (onlyIfUnchanged)
      edit.set("onlyWhile", Table{{"field", kind.path.path()}, {"value", kind.path.in(photo)}});
    return catalog->docStore().applyOverlayToDocumentP(edit);
  }

  Promise<Value> keepP(const DataBlob& bytes) const {
    const bool staysHere = LkPrefs::get("DownloadOriginals") == true;
    Outcome saved =
        PhotoFiles::save(bytes, PhotoFiles::pathIn(staysHere ? catalog->originalsFolderDocuments()
                                                             : catalog->originalsFolderCaches(),
                                                   photo));
    if (!saved.isData()) return saved;
    const std::string path = saved[0].toText();
    if (auto created = fileCreationDate.in(photo))
      (void)LkFileUtils::setFileAttributesAtPath(path, {.fileCreationDate = std::string(*created)});
    (void)LkFileUtils::setDoNotBackUpFlag(path);

    Table overlay;
    kind.path.set(overlay, path);
    if (recordedUrl.isText()) {
      kind.record.zuUrl.set(overlay, recordedUrl.text());
    } else {
      kind.record.zuUrl.remove(overlay);
    }
    kind.record.size.set(overlay, static_cast<double>(bytes.view().size()));
    kind.record.isInCacheFolder.set(overlay, !staysHere);
    kind.record.missingInZu.remove(overlay);
    if (auto epoch = HxZuRenditionServerUtils::currentEpoch(*catalog))
      kind.record.epoch.set(overlay, *epoch);

    // Another thread may have downloaded it too: the file that isn't kept goes.
    auto settle = [self = *this, path](const Outcome& noted) -> Resolution {
      if (!noted.isData()) {
        (void)LkFileUtils::remove(path);
        return noted;
      }
      log().debug("Wrote overlay to document %s", self.photoId);
      const Table now = noted[0].table();
      if (self.kind.path.in(now) != path) {
        (void)LkFileUtils::remove(path);
        if (auto other = existingFileOf(now, self.kind)) return Outcome::data(*other);
        return Outcome::error("The photo has changed while its original was downloaded");
      }
      if (auto previous = existingFileOf(self.photo, self.kind);
          previous && &self.kind == &kLatestOriginal)
        (void)LkFileUtils::moveToTrash(*previous);
      return Outcome::data(path);
    };
    return Promise<Value>(AnyPromise(noteP(overlay, /*onlyIfUnchanged=*/true)
                                         ->mapDataP([catalog = catalog, id = photoId] {
                                           return ZuCatPhotoInfo::photoInfoP(*catalog, id);
                                         })
                                         ->mapP(settle)))
        ->runUntilDoneP();
  }

  Promise<Value> startP(const Progress& progress) const {
    auto& running = catalog->state<Downloads>();
    const std::string key = std::string(kind.name) + ":" + photoId;
    if (AnyPromise known = running.paths.find(key); known && !known->isResolved()) {
      if (Behavior<double, double> shared(AnyBehavior(running.progress.find(key))); shared)
        shared->onDataB(
            [progress](double received, double total) { progress.set(received, total); });
      return Promise<Value>(known);
    }
    log().debug("downloading %s of asset %s from %s", kind.name, photoId, urlForLog(url));
    auto finish = [self = *this, progress](const ServiceAnswer& answer) -> Resolution {
      log().debug("the get ended with status %s and HTTP status %s", answer.status(),
                  answer.httpStatus);
      if (answer.isData()) return self.keepP(*answer.body().as<DataBlob>());
      if (answer.httpStatus == 404) {
        Table overlay;
        self.kind.record.missingInZu.set(overlay, true);
        self.noteP(overlay, /*onlyIfUnchanged=*/false)->runUntilDone();
      }
      return answer;
    };
    Promise<Value> path(AnyPromise(PhotoFiles::downloadP(*catalog, url, progress)->mapP(finish)));
    running.paths.set(key, path.get());
    running.progress.set(key, progress.get());
    return path;
  }
};

/// The path that `find` gives for the photo's document. Without a photo there is none.
Wanted pathOf(Catalog& catalog, std::string_view photoId,
              std::function<Resolution(const Ref<Catalog>&, const std::string& photoId,
                                       const Table& photo, const Progress& progress)>
                  find) {
  const Progress progress(0, 1);
  if (photoId.empty()) return {Outcome::data(Value()), progress};
  auto findIn = [=, catalog = Ref(&catalog), id = std::string(photoId)](Table photo) -> Resolution {
    if (!Document::changeCounter.in(photo)) return Outcome::data(Value());
    return find(catalog, id, photo, progress);
  };
  return {
      Promise<Value>(AnyPromise(ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP(findIn))),
      progress};
}

Promise<Ref<DataBlob>> bytesOf(Catalog& catalog, const Promise<Value>& pathP) {
  auto read = [catalog = Ref(&catalog)](Value path) -> Resolved<Ref<DataBlob>> {
    constexpr const char* kFailure = "Could not map original as local data";
    if (!path.isText()) return Outcome::error(kFailure);
    auto lock = make<HxZuFileLock>(*catalog, path.text());
    return lock->lockedFilePathP()
        ->mapDataP([](std::string path) -> Resolved<Ref<DataBlob>> {
          if (auto bytes = LkData::memoryMappedContentsOfFile(path)) return bytes;
          return Outcome::error(kFailure);
        })
        ->observeP([lock](const Outcome&) { lock->close(); });
  };
  return pathP->mapDataP(read);
}

}  // namespace

bool ZuCatOriginals::originalAvailable(const Table& photo, Where where) {
  const bool isHere = assetOriginalIsValid(photo)
                          ? originalFilePath.in(photo).value_or("missing") != "missing"
                          : latestOriginalFilePath.in(photo) && assetLatestOriginalIsValid(photo);
  return isHere || (where == Where::anywhere && latestUrl(photo));
}

Promise<Value> ZuCatOriginals::originalAvailableP(Catalog& catalog, std::string_view photoId,
                                                  Where where) {
  if (photoId.empty()) return Outcome::data(Value());
  return ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP([where](Table photo) {
    return Value(originalAvailable(photo, where));
  });
}

Wanted ZuCatOriginals::originalDataPathP(Catalog& catalog, std::string_view photoId, Where where) {
  return pathOf(catalog, photoId,
                [where](const Ref<Catalog>& catalog, const std::string& id, const Table& photo,
                        const Progress& progress) -> Resolution {
                  const OriginalKind& kind =
                      assetOriginalIsValid(photo) ? kBaseOriginal : kLatestOriginal;
                  if (&kind == &kBaseOriginal || assetLatestOriginalIsValid(photo))
                    if (auto path = existingFileOf(photo, kind)) {
                      HxZuRenditionServerUtils::touchRendition(*catalog, id, kind.name);
                      return Outcome::data(*path);
                    }
                  if (where == Where::onDevice) return Outcome::data(Value());
                  const auto url = latestUrl(photo);
                  if (!url) return Outcome::error("Original can not be found");
                  return Download{
                      catalog, id, photo, kind, std::string(*url), Value(masterLink.href.in(photo))}
                      .startP(progress);
                });
}

Wanted ZuCatOriginals::baseOriginalDataPathP(Catalog& catalog, std::string_view photoId) {
  return pathOf(
      catalog, photoId,
      [](const Ref<Catalog>& catalog, const std::string& id, const Table& photo,
         const Progress& progress) -> Resolution {
        if (auto path = existingFileOf(photo, kBaseOriginal)) {
          HxZuRenditionServerUtils::touchRendition(*catalog, id, kBaseOriginal.name);
          return Outcome::data(*path);
        }
        auto url = (assetOriginalIsValid(photo) ? masterLink : firstMasterLink).href.in(photo);
        if (!url) url = copyMasterFrom.in(photo);
        if (!url) return Outcome::error("Base Original can not be found");
        return Download{catalog, id, photo, kBaseOriginal, std::string(*url), *url}.startP(
            progress);
      });
}

Promise<Ref<DataBlob>> ZuCatOriginals::originalDataP(Catalog& catalog, std::string_view photoId) {
  return bytesOf(catalog, originalDataPathP(catalog, photoId).pathP);
}

Promise<Ref<DataBlob>> ZuCatOriginals::baseOriginalDataP(Catalog& catalog,
                                                         std::string_view photoId) {
  return bytesOf(catalog, baseOriginalDataPathP(catalog, photoId).pathP);
}

Promise<void> ZuCatOriginals::recoverOriginalP(Catalog& catalog, std::string_view photoId,
                                               std::string_view path) {
  return ZuOriginalsRecovery::recoverLostOriginalP(Ref(&catalog.docStore()), photoId, path);
}

}  // namespace talvo
