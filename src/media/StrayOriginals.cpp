#include "media/StrayOriginals.h"

#include <set>

#include "catalog/ZuFilePaths.h"
#include "core/LkLogging.h"
#include "docstore/overlay/OverlayDatabase.h"
#include "media/OriginalFiles.h"
#include "platform/Files.h"
#include "transfers/AppFolders.h"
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

/// Gives a file to a photo that has no file of its own for this original. Resolves with false if
/// the catalog has no photo with this original, or if the file can't be read: other originals
/// mustn't wait for one on a damaged part of the disk.
Promise<bool> giveToPhotoP(ZuDocStore& documents, HxIndexStore& index, std::string path) {
  std::string digest;
  try {
    digest = HxDigest::digestFile(path, "SHA256").hex;
  } catch (const DiskError& error) {
    LkLogging::log("StrayOriginals").error("%s", error.message());
    co_return false;
  }
  const Rows photos =
      co_await index.queryP("SELECT docId FROM importSource WHERE sha256 == ?", {digest});
  Table lacking;
  for (auto [id] : photos.as<std::string_view>()) {
    const auto [photo, state] = co_await documents.docValueOnceP(Document::kAsset, id);
    if (!photo.isTable()) continue;
    for (const OriginalKind* kind : {&kBaseOriginal, &kLatestOriginal})
      if (existingFileOf(photo.table(), *kind) == path) co_return true;
    const auto other = existingFileOf(photo.table(), kBaseOriginal);
    if (!other || !AppFolders::isOwn(*other)) lacking = photo.table();
  }
  if (lacking.empty()) co_return !photos.empty();
  Table overlay;
  kBaseOriginal.path.set(overlay, path);
  kBaseOriginal.record.isInCacheFolder.set(overlay, isCached(path));
  if (AssetFields::originalStatus.in(lacking)) AssetFields::originalStatus.remove(overlay);
  co_await documents.editP(Document::kAsset, Document::idOf(lacking), overlay);
  co_return true;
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

}  // namespace

Promise<void> StrayOriginals::giveBackP(Ref<ZuDocStore> documents, Ref<HxIndexStore> index) {
  const Value state = co_await documents->localStateP(OverlayDatabase::kUnknownOriginals);
  const Value isSyncing = co_await documents->localStateP(HxZuDownloadTask::kIsInitialSync);
  if (state.isTable() || !state.isTrue() || isSyncing != false) co_return;
  Table unknown;
  const Table strays = co_await findP(*documents, *index);
  for (const Value& stray : strays.items()) {
    const std::string path = stray.toText();
    // Photos of originals in the caches folder were deleted, or have another original now, since
    // the service had these originals.
    if (LkFileUtils::exists(path) && !co_await giveToPhotoP(*documents, *index, path) &&
        !isCached(path) && state != OverlayDatabase::kOnlyMoved)
      unknown.append(path);
  }
  co_await documents->setLocalStateP(OverlayDatabase::kUnknownOriginals,
                                     unknown.empty() ? Value(false) : Value(unknown));
}

}  // namespace talvo
