#include "import/ImportQueue.h"

#include <cmath>

#include "accounts/ZuAccountService.h"
#include "catalog/ZuCatAlbums.h"
#include "core/HxIdle.h"
#include "core/LkLogging.h"
#include "images/LkImportUtils.h"
#include "import/CameraShots.h"
#include "import/ImportReader.h"
#include "import/ImportSteps.h"
#include "import/ZuCatImport.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/HxPlatformInfo.h"
#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("LkImportJpegService"); }

/// Later days first, and each day from its beginning. Without a date: 0.
double orderOf(const std::string& path) {
  constexpr double kDay = 86400;
  constexpr double kEarliest = 7300;  // days before 2001
  try {
    auto attributes = LkFileUtils::fileAttributesAtPath(path);
    if (!attributes || !attributes->fileCreationDate) return 0;
    const double time = *attributes->fileCreationDate;
    const double day = std::floor(time / kDay);
    return std::floor(std::max(0.0, day + kEarliest) * kDay + kDay - (time - day * kDay));
  } catch (const Error&) {
    return 0;
  }
}

/// "file", "directory", or "" when nothing is there; nothing when the disk can't tell.
std::optional<std::string_view> kindOf(const std::string& path) {
  try {
    return LkFileUtils::exists(path).value_or("");
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace

void ImportQueue::letGo() {
  currentUserId_ = nullptr;
  waiting_.clear();
  untried_.clear();
  for (const Handler& handler : std::exchange(handlers_, {})) {
    handler->close();
    handler->catalog().close();
  }
  listeners_.clear();
  shownProgress_.reset();
  stats_ = {};
}

// Requests.

ImportQueue::Handler ImportQueue::begin(const std::string& catalogId, const std::string& userId,
                                        bool isAutomatic) {
  auto handler = make<LkImportHandler>(catalogId, userId, isAutomatic, stats_.start());
  handlers_.push_back(handler);
  (*handler).addCloseAction([this, identity = handler.get()] {
    std::erase_if(handlers_, [&](const Handler& known) { return known.get() == identity; });
    // What waits for it may be all that keeps others waiting.
    pumpLater();
  });
  if (!isAutomatic) {
    post("importStarted");
    shownProgress_->set(progress());
  }
  return handler;
}

void ImportQueue::add(const Handler& handler, ImportItem item) {
  if (handler->hasBeenOrWillBeClosed()) return post("canceled", {}, results());
  constexpr double kBytesFirst = 20000000000;
  const double order = !item.keptPath.empty()   ? kBytesFirst
                       : !item.filePath.empty() ? orderOf(item.filePath)
                                                : 0;
  waiting_.emplace(std::pair(-order, ++sequence_), Entry{handler, std::move(item)});
  handler->addOne();
  total_++;
  postProgress("totalQueueEntries");
  pumpLater();
}

void ImportQueue::addFile(const Handler& handler, const std::string& path, ImportItem item) {
  if (!LkImportUtils::isValidFilePath(path))
    return settle(handler, "failed", path, "invalid file path/extension");
  item.filePath = path;
  add(handler, std::move(item));
}

void ImportQueue::settle(const Handler& handler, const char* status, const std::string& path,
                         const std::string& message) {
  total_++;
  untried_.push_back({status, path, message, handler->run()});
  pumpLater();
}

size_t ImportQueue::addPaths(const Handler& handler, const std::vector<std::string>& paths,
                             const ImportItem& pattern) {
  size_t count = 0;
  auto add = [&](const std::string& path) {
    count++;
    addFile(handler, path, pattern);
  };
  for (const std::string& path : paths) {
    auto kind = kindOf(path);
    if (!kind) {
      count++;
      settle(handler, "failed", path, "The disk can't be read");
    } else if (*kind == "file") {
      add(path);
    } else if (*kind == "directory") {
      LkDirectoryEnumerator files(path, /*skipsHidden=*/true);
      while (auto file = files.nextFile()) add(*file);
      for (const auto& [folder, reason] : files.failures()) {
        count++;
        settle(handler, "failed", folder, reason);
      }
    }
  }
  return count;
}

AnyPromise ImportQueue::importPaths(const std::string& catalogId, const std::string& userId,
                                    const std::vector<std::string>& paths,
                                    const ImportItem& pattern) {
  Handler handler = begin(catalogId, userId);
  handler->run()->setTotal(addPaths(handler, paths, pattern));
  handler->markAllQueued();
  pumpLater();
  return handler->requestP();
}

AnyPromise ImportQueue::importAssets(const std::string& catalogId, const std::string& userId,
                                     const Table& urls, const MaybeText& albumId) {
  if (urls.empty()) return LkPromises::resolvedPromiseP(Outcome::data(true));
  Handler handler = begin(catalogId, userId);
  handler->run()->setTotal(urls.length());
  addAssetsP(handler, urls, albumId);
  return handler->requestP();
}

Running<void> ImportQueue::addAssetsP(Handler handler, Table urls, MaybeText albumId) {
  for (const Value& url : urls.items()) {
    const Outcome queued = co_await settled(addAssetP(handler, url.toText(), albumId));
    if (handler->hasBeenOrWillBeClosed()) co_return;
    if (queued.isError()) settle(handler, "failed", url.toText(), queued.message());
  }
  handler->markAllQueued();
  pumpLater();
}

Promise<void> ImportQueue::addAssetP(Handler handler, std::string url, MaybeText albumId) {
  const Value known = co_await ZuCatImport::hasPhotoByLocalUrlP(handler->catalog(), url);
  if (handler->hasBeenOrWillBeClosed()) co_return;
  if (!known.isText()) co_return add(handler, {.assetUrl = url, .albumId = albumId.value_or("")});
  if (albumId)
    co_await ZuCatAlbums::addAssetsToAlbumP(handler->catalog(), *albumId, Table::list({known}));
  settle(handler, albumId ? "success" : "duplicate", url);
}

AnyPromise ImportQueue::autoImport(const std::string& catalogId, const std::string& userId) {
  if (HxPlatformInfo::current().isDesktop)
    throw Error("autoImport cannot be performed on non-iOS platforms.");
  takeUpShotsOf(userId);
  if (isAutoImporting_) {
    log().info("Another auto-import request is already running; ignoring this duplicate request.");
    return LkPromises::resolvedPromiseP(Outcome::data(true));
  }
  Handler handler = begin(catalogId, userId, /*isAutomatic=*/true);
  isAutoImporting_ = true;
  addNewAssetsP(handler);
  return handler->requestP();
}

Running<void> ImportQueue::addNewAssetsP(Handler handler) {
  const Outcome queued = co_await settled(addEachNewAssetP(handler));
  if (handler->hasBeenOrWillBeClosed()) co_return;
  if (queued.isError()) {
    log().error("error in autoImport: %s", queued.message());
    co_return handler->close();
  }
  if (handler->isEmpty()) log().info("autoImport: Nothing found to import");
  handler->markAllQueued();
  pumpLater();
}

Promise<void> ImportQueue::addEachNewAssetP(Handler handler) {
  const bool includeVideos = LkPrefs::get("autoImport_includeVideos").isTrue();
  const auto [assets, failure] =
      co_await LkAssetsLibraryImportService::getAssetsListP(includeVideos);
  // The next automatic import looks there again.
  if (failure) log().error("error in autoImport: %s", *failure);
  handler->run()->setTotal(assets.length());
  for (const Value& asset : assets.items()) {
    const std::string url = asset.table()["url"].toText();
    const Value known = co_await ZuCatImport::hasAutoImportedPhotoAtUrlP(handler->catalog(), url);
    if (handler->hasBeenOrWillBeClosed()) co_return;
    if (known == false) {
      add(handler, {.assetUrl = url, .isAutoImported = true});
    } else {
      handler->run()->count("duplicate");
    }
  }
}

AnyPromise ImportQueue::importShot(const std::string& catalogId, const std::string& userId,
                                   const ImportItem& shot) {
  const Outcome kept = CameraShots::keep(catalogId, userId, shot);
  Handler handler = begin(catalogId, userId);
  handler->run()->setTotal(1);
  if (kept.isData()) {
    add(handler, {.filePath = shot.filePath, .keptPath = kept[0].toText()});
  } else {
    settle(handler, "failed", shot.filePath, kept.message());
  }
  handler->markAllQueued();
  if (!kept.isData()) return LkPromises::resolvedPromiseP(kept);
  takeUpShotsOf(userId);
  return handler->requestP();
}

void ImportQueue::takeUpShots() {
  currentUserId_ = ZuAccountService::currentUserIdB();
  currentUserId_->onDataB([this](const std::optional<std::string>& userId) {
    if (userId) takeUpShotsOf(*userId);
  });
}

void ImportQueue::takeUpShotsOf(const std::string& userId) {
  for (auto& [catalogId, paths] : CameraShots::keptFor(userId)) {
    std::erase_if(paths, [&](const std::string& path) { return isWaiting(path); });
    if (paths.empty()) continue;
    try {
      Handler handler = begin(catalogId, userId, /*isAutomatic=*/true);
      handler->run()->setTotal(paths.size());
      for (const std::string& path : paths) add(handler, {.keptPath = path});
      handler->markAllQueued();
    } catch (const Error& error) {
      log().error("Shots that were kept wait for the next time: %s", error.message());
    }
  }
}

bool ImportQueue::isWaiting(const std::string& keptPath) const {
  return keptPath == keptPathInWork_ || std::ranges::any_of(waiting_, [&](const auto& waiting) {
           const Entry& entry = waiting.second;
           return entry.item.keptPath == keptPath && !entry.handler->hasBeenOrWillBeClosed();
         });
}

void ImportQueue::cancel(const MaybeText& catalogId, Which which) {
  auto isForShots = [&](const Handler& handler) {
    return std::ranges::any_of(waiting_, [&](const auto& waiting) {
      return waiting.second.handler == handler && !waiting.second.item.keptPath.empty();
    });
  };
  bool hasCanceled = false;
  for (const Handler& handler : std::vector(handlers_)) {
    if (which == Which::automatic && !handler->isAutomatic()) continue;
    if (catalogId && handler->catalog().getCatalogId() != *catalogId) continue;
    if (which != Which::shotsToo && isForShots(handler)) continue;
    handler->run()->cancel();
    handler->close();
    hasCanceled = true;
  }
  isAutoImporting_ = false;
  isCanceling_ = isCanceling_ || hasCanceled;
}

void ImportQueue::setPaused(bool isPaused) {
  log().info(isPaused ? "pauseImport was called." : "resumeImport was called.");
  isPaused_ = isPaused;
  pumpLater();
}

// One item after the other.

void ImportQueue::Entry::read() {
  if (reading) return;
  try {
    if (!item.keptPath.empty()) item = CameraShots::read(item.keptPath);
    reading = ImportReader::readP(item)->runUntilDoneP();
  } catch (const Error& error) {
    reading = Outcome::error(error.message());
  }
}

void ImportQueue::pumpLater() {
  if (std::exchange(willPump_, true)) return;
  HxIdle::doLater([this] {
    willPump_ = false;
    pump();
  });
}

void ImportQueue::pump() {
  if (isImporting_ || isPaused_) return;
  while (!waiting_.empty()) {
    Entry next = std::move(waiting_.extract(waiting_.begin()).mapped());
    if (!next.handler->hasBeenOrWillBeClosed()) return import(next);
    processed_++;
  }
  sequence_ = 0;
  // A request that still looks for what to import isn't at its end.
  if (handlers_.empty()) complete();
}

void ImportQueue::import(Entry entry) {
  isImporting_ = true;
  keptPathInWork_ = entry.item.keptPath;
  entry.handler->beginOne();
  entry.read();
  // The next one is read meanwhile. (Of a film, the photo library makes a copy, which would stay
  // if the import were canceled.)
  if (!waiting_.empty())
    if (Entry& next = waiting_.begin()->second;
        !LkAssetsLibraryImportService::isVideo(next.item.assetUrl))
      next.read();
  ImportSteps::importItemP(entry.handler->catalog(), entry.item, entry.reading,
                           entry.handler->run())
      ->observeP([=, this](const Outcome& outcome) {
        const double start = LkDate::timeNowForAnimation();
        report(entry, outcome);
        entry.handler->run()->endStep("reportStatus", start);
        entry.handler->finishOne();
        isImporting_ = false;
        keptPathInWork_.clear();
        pumpLater();
      })
      ->runUntilDone();
}

void ImportQueue::report(const Entry& entry, const Outcome& outcome) {
  const std::string& path = entry.item.source();
  auto& run = *entry.handler->run();
  processed_++;
  if (!outcome.isError()) {
    run.count("success");
    if (outcome.isData()) post("imported", path, Table{{"success", ++success_}});
  } else if (outcome.message() == "duplicateAddedToAlbum") {
    run.count("duplicate");
    success_++;
  } else if (outcome.message() == "duplicate") {
    run.count("duplicate");
    if (!entry.handler->isAutomatic()) post("duplicate", path, Table{{"duplicate", ++duplicate_}});
  } else {
    run.count("error", {{"file", path}, {"message", outcome[0]}});
    const bool isFull = outcome.message() == "LowDiskSpace";
    // What is wrong with a shot was told when it came.
    const bool isShotAgain = entry.handler->isAutomatic() && !entry.item.isAutoImported;
    if (isFull || !isShotAgain) {
      error_++;
      post(isFull ? "failedLowDiskSpace" : "failed", path);
    }
    if (isFull) {
      cancel({}, Which::shotsToo);
      isCanceling_ = true;
    }
  }
  postProgress("processedQueueEntries");
}

void ImportQueue::complete() {
  for (const Untried& item : std::exchange(untried_, {})) {
    const std::string_view status = item.status;
    if (status == "failed") {
      error_++;
      item.run->count("error", {{"file", item.path}, {"message", item.message}});
    } else {
      (status == "success" ? success_ : duplicate_)++;
      item.run->count("duplicate");
    }
    post(status == "success" ? "duplicate" : item.status, item.path);
  }
  const Table counts = results();
  success_ = error_ = duplicate_ = processed_ = total_ = 0;
  logged_.clear();
  shownProgress_->set({});
  // Also when a request before it was canceled: else there would be no automatic import any more.
  if (std::exchange(isAutoImporting_, false))
    log().info("set autoImportIsRunning = false upon completion");
  post(std::exchange(isCanceling_, false) ? "canceled" : "complete", {}, counts);
}

// What becomes of them.

Table ImportQueue::progress() const {
  return {{"processedQueueEntries", processed_}, {"totalQueueEntries", total_}};
}

Table ImportQueue::results() const {
  return {{"success", success_}, {"error", error_}, {"duplicate", duplicate_}, {"total", total_}};
}

void ImportQueue::post(const char* status, const std::string& path, const Value& record) {
  std::erase_if(listeners_, [](const SourceEvent& listener) { return listener->isDone(); });
  for (const SourceEvent& listener : std::vector(listeners_))
    listener->post({status, path.empty() ? Value() : Value(path), record});
}

void ImportQueue::postProgress(const char* status) {
  post(status, {}, progress());
  shownProgress_->set(progress());
}

Event ImportQueue::listen() {
  listeners_.push_back(LkReactive::sourceE());
  return listeners_.back();
}

bool ImportQueue::isWorthLogging(const std::string& name, double elapsed) {
  constexpr double kLong = 7;
  if (processed_ == 0 || total_ == 0) return false;
  const double tenth = std::floor(10.0 * processed_ / total_) / 10;
  double& last = logged_[name];
  if (tenth == last && elapsed <= kLong) return false;
  log().debug(" percentage of import done =  %s", tenth);
  last = tenth;
  return true;
}

}  // namespace talvo
