#include "media/StrayOriginals.h"

#include "catalog/ZuFilePaths.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "media/OriginalFiles.h"
#include "platform/Files.h"
#include "transfers/AppFolders.h"
#include "transfers/FileLocks.h"
#include "transfers/HxZuDownloadTask.h"
#include "util/HxDigest.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace {

/// Whether the file is a proxy, such as "IMG_0042_proxy-2.dng". The index doesn't contain the paths
/// of proxies.
bool isProxy(const std::string& path) {
  return path.ends_with(".dng") && LkPathUtils::leafName(path).find("_proxy") != std::string::npos;
}

/// Whether the file is in the caches folder, where only originals are that the service has, too.
bool isCached(const std::string& path) {
  return AppFolders::relativePathIn("spindaraCaches", path).has_value();
}

/// Adds to `strays` those of the paths that belong to no photo. All paths have to be in the same
/// folder.
Promise<void> addStraysP(HxIndexStore& index, Table paths, Table strays) {
  if (paths.empty()) co_return;
  const std::string folder = LkPathUtils::parent(paths[1].text());
  const Rows named = co_await index.queryP(
      "SELECT md5 FROM cacheReferences WHERE md5 > ? AND md5 < ?", {folder + "/", folder + "0"});
  std::set<std::string, std::less<>> known;
  for (auto [path] : named.as<std::string_view>()) known.emplace(path);
  for (const Value& path : paths.items())
    if (!known.contains(path.text())) strays.append(path);
}

/// Gives a file to a photo that has no file of its own for this original. This is so after the
/// photo's document was lost and came again from the service. Resolves with whether the catalog has
/// a photo with this original, and with whether a photo uses the file now. Both are false if the
/// file can't be read: other originals mustn't wait for one on a damaged part of the disk.
Promise<bool, bool> giveBackP(ZuDocStore& documents, HxIndexStore& index, std::string path) {
  std::string digest;
  try {
    digest = HxDigest::digestFile(path, "SHA256").hex;
  } catch (const DiskError& error) {
    LkLogging::log("StrayOriginals").error("%s", error.message());
    co_return {false, false};
  }
  const Rows photos =
      co_await index.queryP("SELECT docId FROM importSource WHERE sha256 == ?", {digest});
  Table lacking;
  for (auto [id] : photos.as<std::string_view>()) {
    const auto [photo, state] = co_await documents.docValueOnceP(Document::kAsset, id);
    if (!photo.isTable()) continue;
    for (const OriginalKind* kind : {&kBaseOriginal, &kLatestOriginal})
      if (existingFileOf(photo.table(), *kind) == path) co_return {true, true};
    const auto other = existingFileOf(photo.table(), kBaseOriginal);
    if (!other || !AppFolders::isOwn(*other)) lacking = photo.table();
  }
  if (lacking.empty()) co_return {!photos.empty(), false};
  Table overlay;
  kBaseOriginal.path.set(overlay, path);
  kBaseOriginal.record.isInCacheFolder.set(overlay, isCached(path));
  if (AssetFields::originalStatus.in(lacking)) AssetFields::originalStatus.remove(overlay);
  co_await documents.editP(Document::kAsset, Document::idOf(lacking), overlay);
  co_return {true, true};
}

/// Resolves with the paths of all files that belong to no photo now.
Promise<Table> findP(ZuDocStore& documents, HxIndexStore& index) {
  Table strays, paths;
  const std::string folders[] = {
      ZuFilePaths::getStandardOriginalFolderDocumentsPath(documents.catalogId()),
      ZuFilePaths::getStandardOriginalFolderCachesPath(documents.catalogId())};
  for (const std::string& folder : folders) {
    LkDirectoryEnumerator files(folder);
    while (auto path = files.nextFile()) {
      if (isProxy(*path)) continue;
      if (!paths.empty() && LkPathUtils::parent(*path) != LkPathUtils::parent(paths[1].text()))
        co_await addStraysP(index, std::exchange(paths, Table()), strays);
      paths.append(*path);
    }
  }
  co_await addStraysP(index, paths, strays);
  co_return strays;
}

/// Gives originals back to their photos. If documents were lost, the sync has to bring them first.
/// Then this records the other originals, which have to be imported again: the service doesn't have
/// those photos. But the photos of originals in the caches folder were deleted, or have another
/// original now, since the service had these originals.
Promise<void> reclaimP(ZuDocStore& documents, HxIndexStore& index, bool wereDocumentsLost) {
  Table unknown;
  const Table strays = co_await findP(documents, index);
  for (const Value& stray : strays.items()) {
    const std::string path = stray.toText();
    if (!LkFileUtils::exists(path)) continue;
    const auto [isKnown, isUsed] = co_await giveBackP(documents, index, path);
    if (!isKnown && !isCached(path) && wereDocumentsLost) unknown.append(path);
  }
  co_await documents.setLocalStateP(OverlayDatabase::kUnknownOriginals,
                                    unknown.empty() ? Value(false) : Value(unknown));
}

/// Removes the files at these paths, except those that belong to a photo by now.
Promise<void> removeFilesP(ZuDocStore& documents, HxIndexStore& index, Table paths) {
  for (const Value& stray : paths.items()) {
    const std::string path = stray.toText();
    const auto claim = FileLocks::current().claim(path);
    if (!claim || co_await AppFolders::isNamedP(index, path) || !LkFileUtils::exists(path))
      continue;
    const auto [isKnown, isUsed] = co_await giveBackP(documents, index, path);
    if (isUsed || (!isKnown && !isCached(path))) continue;
    LkLogging::log("StrayOriginals").info("%s belongs to no photo", path);
    co_await (isCached(path) ? LkFileUtils::remove(path) : LkFileUtils::moveToTrash(path));
  }
}

}  // namespace

Promise<void> StrayOriginals::removeP() {
  constexpr double kGracePeriod = 5 * 60;
  const Value unknown = co_await documents_->localStateP(OverlayDatabase::kUnknownOriginals);
  if (unknown.isTable()) co_return;  // they are being imported
  if (unknown.isTrue()) {
    const Value isSyncing = co_await documents_->localStateP(HxZuDownloadTask::kIsInitialSync);
    if (isSyncing == false)
      co_await reclaimP(*documents_, *index_, unknown != OverlayDatabase::kOnlyMoved);
    co_return;
  }
  if (!found_) {
    found_ = co_await findP(*documents_, *index_);
    foundAt_ = HxTimer::now();
  } else if (HxTimer::now() - foundAt_ >= kGracePeriod) {
    co_await removeFilesP(*documents_, *index_, std::exchange(*found_, Table()));
  }
}

}  // namespace talvo
