/*
 * Finds the file of a photo's original by the photo's document, and downloads it if the document
 * names no usable file. latestPathP and basePathP choose the kind of original and its URL,
 * downloadP fetches the bytes through wholeFileP, and storeOriginalP writes the file and then
 * records its path in the document. The document decides which file counts: a new file that it
 * doesn't name in the end is deleted again. Callers that want bytes go through bytesP, which locks
 * the file while it is mapped.
 */
#include "media/ZuCatOriginals.h"

#include "accounts/ServiceAnswer.h"
#include "catalog/HxZuRenditionServerUtils.h"
#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuEpoch.h"
#include "core/LkLogging.h"
#include "documents/AssetFields.h"
#include "media/HxZuFileLock.h"
#include "media/HxZuPurgeSettings.h"
#include "media/OriginalFiles.h"
#include "media/ZuOriginalsRecovery.h"
#include "transfers/AppFolders.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkData.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

using PhotoFiles::Progress;
using PhotoFiles::RequestedFile;
using ZuCatalogUploadStatus::assetLatestOriginalIsValid;
using ZuCatalogUploadStatus::assetOriginalIsValid;
using ZuCatHelperFns::nilP;
using ZuCatHelperFns::progressIncompleteB;
using ZuCatOriginals::Where;
using namespace AssetFields;

Log& log() { return LkLogging::log("ZuCatalogService :: download original"); }

/// Returns the URL of the latest original. For a copy of a photo that the service hasn't created
/// yet, this is the URL of the photo from which it was copied.
std::optional<Text> latestUrl(const Table& photo) {
  const auto url = masterLink.href.in(photo);
  return url ? url : copyMasterFrom.in(photo);
}

/// A download of one photo's original.
struct Download {
  Ref<Catalog> catalog;
  std::string photoId;
  Table photo;  // as it was when the download began
  // This has to refer to kBaseOriginal or kLatestOriginal themselves, not to a copy, because the
  // code compares kinds by address.
  const OriginalKind& kind;
  std::string url;
  // This becomes the document's record of where the file came from. It is absent if a latest
  // original was fetched by the URL of the photo it was copied from, and then an older record is
  // removed.
  Value recordedUrl;  // may be absent
};

/// Records the file's path in the photo's document, unless the file was also downloaded for
/// somebody else meanwhile. Resolves with the current document.
Promise<Table> recordPathP(Download download, Table overlay) {
  const auto& path = download.kind.path;
  // The overlay applies only while the path field has the value from the start of the download. If
  // two downloads of one photo overlap, the first to record its path wins, and the other one finds
  // a different path in the document returned.
  co_await download.catalog->docStore().applyOverlayToDocumentP(
      {{"docType", Document::kAsset},
       {"docId", download.photoId},
       {"overlay", overlay},
       {"onlyWhile", Table{{"field", path.path()}, {"value", path.in(download.photo)}}}});
  // If the catalog has closed meanwhile, the file has to stay, since the document may have its
  // path.
  if (download.catalog->hasBeenOrWillBeClosed()) co_return overlay;
  co_return ZuCatPhotoInfo::photoInfoP(*download.catalog, download.photoId);
}

// Writes the file before the document, so that the document doesn't name a file that isn't there
// yet. From then on, each way out has to either leave the file to the document or delete it.
Running<Value> storeOriginalP(Download download, Ref<DataBlob> bytes) {
  const auto& [catalog, photoId, photo, kind, url, recordedUrl] = download;
  const bool staysHere = HxZuPurgeSettings::keepsOriginals();
  HxIndexStore& index = catalog->indexStore();
  const std::string desiredPath = PhotoFiles::pathIn(
      staysHere ? catalog->originalsFolderDocuments() : catalog->originalsFolderCaches(), photo);
  // The file may get another name than the desired one if that is taken, for example photo-2.jpg,
  // so the code below uses the returned path.
  const std::string path = co_await AppFolders::writeP(
      index, desiredPath, [&](const auto& free) { return PhotoFiles::save(*bytes, free); });
  // No document names the file yet, so it can be deleted without leaving a dangling path.
  if (catalog->hasBeenOrWillBeClosed()) {
    (void)LkFileUtils::remove(path);
    co_return Outcome::error("The library has closed");
  }
  PhotoFiles::setDate(path, photo);
  (void)LkFileUtils::setDoNotBackUpFlag(path);

  Table overlay;
  kind.path.set(overlay, path);
  if (recordedUrl.isText()) {
    kind.record.zuUrl.set(overlay, recordedUrl.text());
  } else {
    kind.record.zuUrl.remove(overlay);
  }
  kind.record.size.set(overlay, static_cast<double>(bytes->view().size()));
  kind.record.isInCacheFolder.set(overlay, !staysHere);
  kind.record.missingInZu.remove(overlay);
  if (auto epoch = ZuEpoch::currentEpoch(*catalog)) kind.record.epoch.set(overlay, *epoch);
  // The outcome is kept instead of ending the coroutine on an error, because the file still has to
  // be deleted in that case.
  const Outcome recorded = co_await settled(recordPathP(download, overlay));
  const Table current = recorded.isData() ? recorded[0].table() : Table();
  if (kind.path.in(current) != path) {
    (void)LkFileUtils::remove(path);
    if (!recorded.isData()) co_return recorded;
    // Somebody else's download was recorded first. Its file serves the caller just as well.
    if (auto other = existingFileOf(current, kind)) co_return *other;
    co_return Outcome::error("The photo has changed while its original was downloaded");
  }
  log().debug("Wrote overlay to document %s", photoId);
  // A newer latest original replaces the one the photo had before the download. A base original
  // stays, and so does a file outside the app's own folders.
  if (auto previous = existingFileOf(photo, kind);
      previous && &kind == &kLatestOriginal && AppFolders::isOwn(*previous))
    (void)LkFileUtils::moveToTrash(*previous);
  co_return path;
}

/// Downloads an original. If it is shorter than the imported file was, it may have been cut off on
/// its way, and is downloaded once more. The file itself has changed if that gives the same length.
HttpResult wholeFileP(Download download, Progress progress) {
  auto fetchP = [&] {
    return settled(PhotoFiles::downloadP(*download.catalog, download.url, progress));
  };
  auto sizeOf = [](const ServiceAnswer& answer) {
    return static_cast<double>(answer.body().as<DataBlob>()->view().size());
  };
  const ServiceAnswer first = co_await fetchP();
  // Without a recorded size, 0 is expected and no answer counts as short.
  const double expected = fileSize.in(download.photo).value_or(0);
  auto isShort = [&](const ServiceAnswer& answer) {
    return answer.isData() && sizeOf(answer) < expected;
  };
  if (!isShort(first)) co_return first;
  const ServiceAnswer second = co_await fetchP();
  // With 8 bytes expected, lengths of 3 and then 5 give an error, while 3 and then 8 give the
  // second answer. With 9 expected, 8 twice is accepted. If the second request fails, its error is
  // returned.
  if (isShort(second) && sizeOf(second) != sizeOf(first))
    co_return Outcome::error("The original has arrived incomplete");
  co_return second;
}

Promise<Value> downloadP(Download download, Progress progress) {
  const auto& [catalog, photoId, photo, kind, url, recordedUrl] = download;
  if (!ZuCatOriginals::hasRoomFor(*catalog, photo))
    co_return Outcome::error("There is no room for the original");
  log().debug("downloading %s of asset %s from %s", kind.name, photoId, urlForLog(url));
  const ServiceAnswer answer = co_await settled(wholeFileP(download, progress));
  log().debug("the get ended with status %s and HTTP status %s", answer.status(),
              answer.httpStatus);
  if (answer.isData()) co_return storeOriginalP(download, Ref(answer.body().as<DataBlob>()));
  // Only this status marks the original as missing on the service. Other errors may pass, so they
  // leave the document alone. A later successful download removes the mark.
  if (answer.httpStatus == 404) {
    Table overlay;
    kind.record.missingInZu.set(overlay, true);
    catalog->docStore().editP(Document::kAsset, photoId, overlay);
  }
  co_return answer;
}

Promise<Value> latestPathP(Catalog& catalog, std::string photoId, Where where, Progress progress) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  if (!Document::changeCounter.in(photo)) co_return Value();
  // While the base original is valid, it is also the latest one, and no second file is needed.
  const OriginalKind& kind = assetOriginalIsValid(photo) ? kBaseOriginal : kLatestOriginal;
  if (&kind == &kBaseOriginal || assetLatestOriginalIsValid(photo))
    if (auto path = existingFileOf(photo, kind)) {
      HxZuRenditionServerUtils::touchRendition(catalog, photoId, kind.name);
      co_return *path;
    }
  if (where == Where::onDevice) co_return Value();
  const auto url = latestUrl(photo);
  if (!url) co_return Outcome::error("Original can not be found");
  // The URL for the download may come from the copied photo, but the record takes just the photo's
  // own master link.
  co_return downloadP(
      {Ref(&catalog), photoId, photo, kind, std::string(*url), Value(masterLink.href.in(photo))},
      progress);
}

Promise<Value> basePathP(Catalog& catalog, std::string photoId, Progress progress) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  if (!Document::changeCounter.in(photo)) co_return Value();
  if (auto path = existingFileOf(photo, kBaseOriginal)) {
    HxZuRenditionServerUtils::touchRendition(catalog, photoId, kBaseOriginal.name);
    co_return *path;
  }
  // Once the base original is no longer the latest, the master link leads to the newer file, so
  // the first master is used instead.
  auto url = (assetOriginalIsValid(photo) ? masterLink : firstMasterLink).href.in(photo);
  if (!url) url = copyMasterFrom.in(photo);
  if (!url) co_return Outcome::error("Base Original can not be found");
  co_return downloadP(
      {Ref(&catalog), photoId, photo, kBaseOriginal, std::string(*url), Value(*url)}, progress);
}

/// Resolves with the bytes of the file whose path `findP` resolves with.
Promise<Ref<DataBlob>> bytesP(Catalog& catalog, std::function<Promise<Value>()> findP) {
  // The path is looked up as part of locking, since the file may be moved while this waits. The
  // lock is held until the contents are mapped.
  const auto lock = co_await HxZuFileLock::findAndLockP(catalog, findP);
  const auto bytes = LkData::memoryMappedContentsOfFile(co_await lock->lockedFilePathP());
  lock->close();
  if (!bytes) co_return Outcome::error("Could not map original as local data");
  co_return bytes;
}

}  // namespace

bool ZuCatOriginals::hasRoomFor(Catalog& catalog, const Table& photo) {
  const auto space = LkFileUtils::checkFreeSpaceAtPath(catalog.originalsFolderDocuments());
  // An unknown amount of free space counts as enough, and so does an unknown file size. A file of
  // 8 bytes needs 16 free.
  return !space || static_cast<double>(space->free) >= 2 * fileSize.in(photo).value_or(0);
}

bool ZuCatOriginals::originalAvailable(const Table& photo, Where where) {
  // An absent path and the text "missing" both mean that there is no file. This reads the document
  // and doesn't look at the disk.
  const bool isHere = assetOriginalIsValid(photo)
                          ? originalFilePath.in(photo).value_or("missing") != "missing"
                          : latestOriginalFilePath.in(photo) && assetLatestOriginalIsValid(photo);
  return isHere || (where == Where::anywhere && latestUrl(photo));
}

Promise<Value> ZuCatOriginals::originalAvailableP(Catalog& catalog, std::string_view photoId,
                                                  Where where) {
  if (photoId.empty()) return nilP();
  return ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP([where](Table photo) {
    return Value(originalAvailable(photo, where));
  });
}

RequestedFile ZuCatOriginals::originalDataPathP(Catalog& catalog, std::string_view photoId,
                                                Where where) {
  if (photoId.empty()) return {nilP(), progressIncompleteB()};
  const Progress progress(0, 1);
  return {latestPathP(catalog, std::string(photoId), where, progress), progress};
}

RequestedFile ZuCatOriginals::baseOriginalDataPathP(Catalog& catalog, std::string_view photoId) {
  if (photoId.empty()) return {nilP(), progressIncompleteB()};
  const Progress progress(0, 1);
  return {basePathP(catalog, std::string(photoId), progress), progress};
}

Promise<Ref<DataBlob>> ZuCatOriginals::originalDataP(Catalog& catalog, std::string_view photoId) {
  // The function may run after this call has returned, so it holds its own reference to the
  // catalog and its own copy of the id.
  return bytesP(catalog, [catalog = Ref(&catalog), id = std::string(photoId)] {
    return originalDataPathP(*catalog, id).pathP;
  });
}

Promise<Ref<DataBlob>> ZuCatOriginals::baseOriginalDataP(Catalog& catalog,
                                                         std::string_view photoId) {
  return bytesP(catalog, [catalog = Ref(&catalog), id = std::string(photoId)] {
    return baseOriginalDataPathP(*catalog, id).pathP;
  });
}

Running<void> ZuCatOriginals::recoverOriginalP(Catalog& catalog, std::string_view photoId,
                                               std::string_view path) {
  return ZuOriginalsRecovery::recoverLostOriginalP(Ref(&catalog.docStore()), photoId, path);
}

}  // namespace talvo
