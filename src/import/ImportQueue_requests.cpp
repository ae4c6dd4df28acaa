// The requests that add items to the queue: files, assets of the photo library, and camera shots.

#include <unordered_set>

#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatAlbums.h"
#include "core/LkLogging.h"
#include "import/CameraShots.h"
#include "import/ImportDuplicates.h"
#include "import/ImportQueue.h"
#include "import/ZuCatImport.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/HxPlatformInfo.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("LkImportJpegService"); }

/// Returns "file", "directory", or "" if nothing is there. Returns std::nullopt if the disk can't
/// be read.
std::optional<std::string_view> kindOf(const std::string& path) {
  // A missing path and an unreadable disk must stay distinct, since `addPaths` reports only the
  // latter as unreadable.
  try {
    return LkFileUtils::exists(path).value_or("");
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace

// Counts what is reported as well as what is queued. Two files and a folder with three files and
// one unreadable subfolder give 2 + 3 + 1 = 6, even if `queueFilePath` rejects some of the files
// for their extension.
size_t ImportQueue::addPaths(const Handler& handler, const std::vector<std::string>& paths,
                             const ImportItem& pattern) {
  size_t count = 0;
  auto add = [&](const std::string& path) {
    count++;
    queueFilePath(handler, path, pattern);
  };
  for (const std::string& path : paths) {
    auto kind = kindOf(path);
    if (!kind) {
      count++;
      reportAtEnd(handler, Result::unreadable, path, "The disk can't be read");
    } else if (*kind == "file") {
      add(path);
    } else if (*kind == "directory") {
      LkDirectoryEnumerator files(path, /*skipsHidden=*/true);
      while (auto file = files.nextFile()) add(*file);
      // Read after the loop, because failures can turn up until the last file has been listed.
      for (const auto& [folder, reason] : files.failures()) {
        count++;
        reportAtEnd(handler, Result::unreadable, folder, reason);
      }
    }
  }
  return count;
}

AnyPromise ImportQueue::importPaths(const std::string& catalogId, const std::string& userId,
                                    const std::vector<std::string>& paths,
                                    const ImportItem& pattern) {
  Handler handler = begin(catalogId, userId);
  handler->run()->updateTotalQueued(addPaths(handler, paths, pattern));
  handler->markAllQueued();
  // If there was no path to add, nothing else has asked for a pump yet. Otherwise this call
  // changes nothing, as `pumpLater` merges repeated calls.
  pumpLater();
  return handler->requestP();
}

AnyPromise ImportQueue::importAssets(const std::string& catalogId, const std::string& userId,
                                     const Table& urls, const MaybeText& albumId) {
  // No request begins here, so listeners get no "importStarted" either.
  if (urls.empty()) return LkPromises::resolvedPromiseP(Outcome::data(true));
  Handler handler = begin(catalogId, userId);
  handler->run()->updateTotalQueued(urls.length());
  // This isn't awaited. The coroutine marks the request as completely queued once it has gone
  // through the list, while the caller waits for `requestP`.
  addAssetsP(handler, urls, albumId);
  return handler->requestP();
}

// The parameters are values because the coroutine outlives the call that started it; references
// could dangle after the first `co_await`.
Running<void> ImportQueue::addAssetsP(Handler handler, Table urls, MaybeText albumId) {
  for (const Value& url : urls.items()) {
    // `settled` turns a failure into an outcome, so one bad asset doesn't end the loop.
    const Outcome queued = co_await settled(addAssetP(handler, url.toText(), albumId));
    if (handler->hasBeenOrWillBeClosed()) co_return;
    // Its import then fails as well, and tells the reason, such as a full disk.
    if (queued.isError())
      enqueue(handler, {.assetUrl = url.toText(), .albumId = albumId.value_or("")});
  }
  handler->markAllQueued();
  pumpLater();
}

// An asset skips the queue only if the catalog knows its URL and `secureOriginalP` also yields
// true. Of three assets, one unknown, one known without that confirmation and one with it, the
// first two are queued and the third is reported as a duplicate.
Promise<void> ImportQueue::addAssetP(Handler handler, std::string url, MaybeText albumId) {
  const Value known = co_await ZuCatImport::hasPhotoByLocalUrlP(handler->catalog(), url);
  const bool isWhole = known.isText() && co_await ImportDuplicates::secureOriginalP(
                                             handler->catalog(), known.toText());
  // The request may have been canceled during the lookups, so this is checked before anything is
  // added to it.
  if (handler->hasBeenOrWillBeClosed()) co_return;
  if (!isWhole) co_return enqueue(handler, {.assetUrl = url, .albumId = albumId.value_or("")});
  if (albumId)
    co_await ZuCatAlbums::addAssetsToAlbumP(handler->catalog(), *albumId, Table::list({known}));
  // Comes last: if adding to the album fails, this line isn't reached, and `addAssetsP` queues the
  // asset instead. So it isn't entered twice.
  reportAtEnd(handler, albumId ? Result::addedToAlbum : Result::duplicate, url);
}

AnyPromise ImportQueue::autoImport(const std::string& catalogId, const std::string& userId) {
  if (HxPlatformInfo::current().isDesktop)
    throw Error("autoImport cannot be performed on non-iOS platforms.");
  // Precedes the check for a running import, so kept shots get another try even if this request is
  // then ignored.
  importKeptShots(userId);
  // That of a user who has just signed out only has to bring its last photo to an end.
  if (autoImport_ && !autoImport_->hasBeenOrWillBeClosed()) {
    log().info("Another auto-import request is already running; ignoring this duplicate request.");
    // The caller doesn't wait for the import that is already running.
    return LkPromises::resolvedPromiseP(Outcome::data(true));
  }
  Handler handler = begin(catalogId, userId, Kind::automatic);
  autoImport_ = handler;
  addNewAssetsP(handler);
  return handler->requestP();
}

Running<void> ImportQueue::addNewAssetsP(Handler handler) {
  const Outcome queued = co_await settled(addEachNewAssetP(handler));
  // Checked before the error, so that a failure after a cancelation isn't logged.
  if (handler->hasBeenOrWillBeClosed()) co_return;
  if (queued.isError()) {
    log().error("error in autoImport: %s", queued.message());
    // Unlike in `addAssetsP`, a failure here concerns the whole list, so the request ends without
    // being marked as completely queued.
    co_return handler->close();
  }
  if (handler->isEmpty()) log().info("autoImport: Nothing found to import");
  handler->markAllQueued();
  pumpLater();
}

Promise<void> ImportQueue::addEachNewAssetP(Handler handler) {
  const bool includeVideos = LkPrefs::get("autoImport_includeVideos").isTrue();
  const auto [assets, failure] =
      co_await LkAssetsLibraryImportService::getAssetsListP({.includeVideos = includeVideos});
  // The next automatic import tries the missing assets again.
  if (failure) log().error("error in autoImport: %s", *failure);
  // The total includes assets that are already known. With 1000 assets of which 990 are known, 10
  // are queued and 990 are counted as duplicates below.
  handler->run()->updateTotalQueued(assets.length());
  // All at once: this happens whenever the user comes back to the app, and there may be 100,000.
  const Rows known = co_await ZuCatImport::autoImportedUrlsP(handler->catalog());
  if (handler->hasBeenOrWillBeClosed()) co_return;
  // The views own no text but point into `known`, which must therefore live as long as this set.
  std::unordered_set<std::string_view> urls;
  for (auto [url] : known.as<std::string_view>()) urls.insert(url);
  for (const Value& asset : assets.items()) {
    const std::string url = asset.table()["url"].toText();
    if (!urls.contains(url)) {
      enqueue(handler, {.assetUrl = url, .isAutoImported = true});
    } else {
      handler->run()->count("duplicate");
    }
  }
}

AnyPromise ImportQueue::importShot(const std::string& catalogId, const std::string& userId,
                                   const ImportItem& shot) {
  // Nothing is queued unless the shot was stored. If `begin` then raises an Error, the shot has
  // already been kept.
  const Outcome kept = CameraShots::keep(catalogId, userId, shot);
  if (!kept.isData()) return LkPromises::resolvedPromiseP(kept);
  Handler handler = begin(catalogId, userId, Kind::shot);
  handler->run()->updateTotalQueued(1);
  // `Entry::read` replaces this item with what it reads from `keptPath`, so no other properties
  // are passed along. `enqueue` looks at `keptPath` first and gives the shot the highest priority,
  // whatever the date of `filePath`.
  enqueue(handler, {.filePath = shot.filePath, .keptPath = kept[0].toText()});
  handler->markAllQueued();
  return handler->requestP();
}

void ImportQueue::catchUpOnSignIn() {
  // Held in a member that `releaseObjects` clears, since the callback uses a plain `this`.
  currentUserId_ = ZuAccountService::currentUserIdB();
  currentUserId_->onDataB([this](const std::optional<std::string>& userId) {
    if (!userId) return;
    // `begin` calls this too, but isn't reached for a user without kept shots. A second call for
    // the same user does nothing.
    rememberUnfinished(*userId);
    importKeptShots(*userId);
  });
}

void ImportQueue::importKeptShots(const std::string& userId) {
  for (const auto& [catalogId, paths] : CameraShots::keptFor(userId)) {
    // Each catalog has its own request and its own `try`, so an Error from one doesn't hold up the
    // shots of the others.
    try {
      Handler handler = begin(catalogId, userId, Kind::keptShots);
      handler->run()->updateTotalQueued(paths.size());
      for (const std::string& path : paths) enqueue(handler, {.keptPath = path});
      handler->markAllQueued();
    } catch (const Error& error) {
      log().error("Shots that were kept wait for the next time: %s", error.message());
    }
  }
}

}  // namespace talvo
