#include "import/LkImportJpegServiceEPInit.h"

#include <cmath>
#include <deque>
#include <map>

#include "catalog/ZuCatAlbums.h"
#include "core/HxIdle.h"
#include "core/LkLogging.h"
#include "core/ModuleRegistry.h"
#include "images/LkImageImportUtils.h"
#include "images/LkImportUtils.h"
#include "import/ImportMessages.h"
#include "import/ImportReader.h"
#include "import/ImportSteps.h"
#include "import/LkImportHandler.h"
#include "import/ZuCatImport.h"
#include "media/LkAssetsLibraryImportService.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkDate.h"
#include "util/LkDirectoryEnumerator.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"
#include "util/LkPrefs.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

using Handler = Ref<LkImportHandler>;
using MaybeText = std::optional<std::string>;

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

class ImportWorker final : public ModuleState {
 public:
  void letGo() override {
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

  Handler begin(const std::string& catalogId, const std::string& userId, bool isAutomatic = false) {
    auto handler = make<LkImportHandler>(catalogId, userId, isAutomatic, stats_.start());
    handlers_.push_back(handler);
    (*handler).addCloseAction([this, identity = handler.get()] {
      std::erase_if(handlers_, [&](const Handler& known) { return known.get() == identity; });
      // What waits for it may be all that keeps others waiting.
      pumpLater();
    });
    if (!isAutomatic) post("importStarted");
    return handler;
  }

  void queue(const Handler& handler, ImportItem item) {
    if (handler->hasBeenOrWillBeClosed()) return post("canceled", {}, results());
    constexpr double kBytesFirst = 20000000000;
    const double order = item.originalData        ? kBytesFirst
                         : !item.filePath.empty() ? orderOf(item.filePath)
                                                  : 0;
    waiting_.emplace(std::pair(-order, ++sequence_), Entry{handler, std::move(item)});
    handler->addOne();
    total_++;
    post("totalQueueEntries", {}, progress());
    pumpLater();
  }
  /// A file that can't be imported by its name is told at the end.
  void queueFile(const Handler& handler, const std::string& path, ImportItem item) {
    if (!LkImportUtils::isValidFilePath(path))
      return settle(handler, "failed", path, "invalid file path/extension");
    item.filePath = path;
    queue(handler, std::move(item));
  }
  /// What comes of an item that isn't even tried is told at the end.
  void settle(const Handler& handler, const char* status, const std::string& path,
              const std::string& message = {}) {
    total_++;
    untried_.push_back({status, path, message, handler->run()});
    pumpLater();
  }

  /// Queues the files of all paths, those in folders too, and gives how many there were.
  size_t queuePaths(const Handler& handler, const std::vector<std::string>& paths,
                    const ImportItem& pattern) {
    size_t count = 0;
    auto add = [&](const std::string& path) {
      count++;
      queueFile(handler, path, pattern);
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
  AnyPromise importPaths(const std::string& catalogId, const std::string& userId,
                         const std::vector<std::string>& paths, const ImportItem& pattern) {
    Handler handler = begin(catalogId, userId);
    handler->run()->setTotal(queuePaths(handler, paths, pattern));
    handler->markAllQueued();
    pumpLater();
    return handler->requestP();
  }

  AnyPromise importAssets(const std::string& catalogId, const std::string& userId,
                          const Table& urls, const MaybeText& albumId) {
    if (urls.empty()) return LkPromises::resolvedPromiseP(Outcome::data(true));
    Handler handler = begin(catalogId, userId);
    handler->run()->setTotal(urls.length());
    queueAssetsP(handler, urls, albumId);
    return handler->requestP();
  }

  AnyPromise autoImport(const std::string& catalogId, const std::string& userId) {
    if (HxPlatformInfo::current().isDesktop)
      throw Error("autoImport cannot be performed on non-iOS platforms.");
    if (isAutoImporting_) {
      log().info(
          "Another auto-import request is already running; ignoring this duplicate request.");
      return LkPromises::resolvedPromiseP(Outcome::data(true));
    }
    Handler handler = begin(catalogId, userId, /*isAutomatic=*/true);
    isAutoImporting_ = true;
    queueNewAssetsP(handler);
    return handler->requestP();
  }

  enum class Which : uint8_t { all, automatic };
  void cancel(const MaybeText& catalogId, Which which) {
    bool hasCanceled = false;
    for (const Handler& handler : std::vector(handlers_)) {
      if (which == Which::automatic && !handler->isAutomatic()) continue;
      if (catalogId && handler->catalog().getCatalogId() != *catalogId) continue;
      handler->run()->cancel();
      handler->close();
      hasCanceled = true;
    }
    isAutoImporting_ = false;
    isCanceling_ = isCanceling_ || hasCanceled;
  }

  void setPaused(bool isPaused) {
    log().info(isPaused ? "pauseImport was called." : "resumeImport was called.");
    isPaused_ = isPaused;
    pumpLater();
  }

  Event listen() {
    listeners_.push_back(LkReactive::sourceE());
    return listeners_.back();
  }
  Behavior<Value> progressB() const { return (*shownProgress_)->relayB(); }

  LkImportStats& stats() noexcept { return stats_; }
  bool isWorthLogging(const std::string& name, double elapsed) {
    constexpr double kLong = 7;
    if (processed_ == 0 || total_ == 0) return false;
    const double tenth = std::floor(10.0 * processed_ / total_) / 10;
    double& last = logged_[name];
    if (tenth == last && elapsed <= kLong) return false;
    log().debug(" percentage of import done =  %s", tenth);
    last = tenth;
    return true;
  }

 private:
  struct Entry {
    Handler handler;
    ImportItem item;
    Promise<Table> reading = {};

    void read() {
      if (!reading) reading = ImportReader::readP(item)->runUntilDoneP();
    }
  };
  struct Untried {
    const char* status;
    std::string path;
    std::string message;
    std::shared_ptr<LkImportStats::Run> run;
  };

  /// Those that the catalog doesn't have. The others only go into the album.
  Running<void> queueAssetsP(Handler handler, Table urls, MaybeText albumId) {
    for (const Value& url : urls.items()) {
      const Outcome queued = co_await settled(queueAssetP(handler, url.toText(), albumId));
      if (handler->hasBeenOrWillBeClosed()) co_return;
      if (queued.isError()) settle(handler, "failed", url.toText(), queued.message());
    }
    handler->markAllQueued();
    pumpLater();
  }
  Promise<void> queueAssetP(Handler handler, std::string url, MaybeText albumId) {
    const Value known = co_await ZuCatImport::hasPhotoByLocalUrlP(handler->catalog(), url);
    if (handler->hasBeenOrWillBeClosed()) co_return;
    if (!known.isText())
      co_return queue(handler, {.assetUrl = url, .albumId = albumId.value_or("")});
    if (albumId)
      co_await ZuCatAlbums::addAssetsToAlbumP(handler->catalog(), *albumId, Table::list({known}));
    settle(handler, albumId ? "success" : "duplicate", url);
  }

  /// What automatic import hasn't offered the catalog yet.
  Running<void> queueNewAssetsP(Handler handler) {
    const Outcome queued = co_await settled(queueEachNewAssetP(handler));
    if (handler->hasBeenOrWillBeClosed()) co_return;
    if (queued.isError()) {
      log().error("error in autoImport: %s", queued.message());
      co_return handler->close();
    }
    if (handler->isEmpty()) log().info("autoImport: Nothing found to import");
    handler->markAllQueued();
    pumpLater();
  }
  Promise<void> queueEachNewAssetP(Handler handler) {
    const bool includeVideos = LkPrefs::get("autoImport_includeVideos").isTrue();
    const Table assets = co_await LkAssetsLibraryImportService::getAssetsListP(includeVideos);
    handler->run()->setTotal(assets.length());
    for (const Value& asset : assets.items()) {
      const std::string url = asset.table()["url"].toText();
      const Value known = co_await ZuCatImport::hasAutoImportedPhotoAtUrlP(handler->catalog(), url);
      if (handler->hasBeenOrWillBeClosed()) co_return;
      if (known == false) {
        queue(handler, {.assetUrl = url, .isAutoImported = true});
      } else {
        handler->run()->count("duplicate");
      }
    }
  }

  Table progress() const {
    return {{"processedQueueEntries", processed_}, {"totalQueueEntries", total_}};
  }
  Table results() const {
    return {{"success", success_}, {"error", error_}, {"duplicate", duplicate_}, {"total", total_}};
  }
  void post(const char* status, const std::string& path = {}, const Value& record = {}) {
    std::erase_if(listeners_, [](const SourceEvent& listener) { return listener->isDone(); });
    for (const SourceEvent& listener : std::vector(listeners_))
      listener->post({status, path.empty() ? Value() : Value(path), record});
    const std::string_view what = status;
    if (what == "importStarted" || what.ends_with("QueueEntries")) {
      shownProgress_->set(progress());
    } else if (handlers_.empty() && (what == "complete" || what == "canceled")) {
      shownProgress_->set({});
    }
  }

  /// Between two items messages are handled: pauses, cancels, new requests.
  void pumpLater() {
    if (std::exchange(willPump_, true)) return;
    HxIdle::doLater([this] {
      willPump_ = false;
      pump();
    });
  }
  void pump() {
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

  void import(Entry entry) {
    isImporting_ = true;
    entry.handler->beginOne();
    entry.read();
    // The next one is read meanwhile. (Of a film, the photo library makes a copy, which would stay
    // if the import were canceled.)
    if (!waiting_.empty())
      if (Entry& next = waiting_.begin()->second;
          !LkImageImportUtils::isVideoFilePath(next.item.assetUrl))
        next.read();
    ImportSteps::importItemP(entry.handler->catalog(), entry.item, entry.reading,
                             entry.handler->run())
        ->observeP([=, this](const Outcome& outcome) {
          const double start = LkDate::timeNowForAnimation();
          report(entry, outcome);
          entry.handler->run()->endStep("reportStatus", start);
          entry.handler->finishOne();
          isImporting_ = false;
          pumpLater();
        })
        ->runUntilDone();
  }

  void report(const Entry& entry, const Outcome& outcome) {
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
      if (!entry.item.isAutoImported) post("duplicate", path, Table{{"duplicate", ++duplicate_}});
    } else {
      run.count("error", {{"file", path}, {"message", outcome[0]}});
      error_++;
      const bool isFull = outcome.message() == "LowDiskSpace";
      post(isFull ? "failedLowDiskSpace" : "failed", path);
      if (isFull) {
        cancel({}, Which::all);
        isCanceling_ = true;
      }
    }
    post("processedQueueEntries", {}, progress());
  }

  void complete() {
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
    if (std::exchange(isCanceling_, false)) return post("canceled", {}, counts);
    if (std::exchange(isAutoImporting_, false))
      log().info("set autoImportIsRunning = false upon completion");
    post("complete", {}, counts);
  }

  std::map<std::pair<double, uint64_t>, Entry> waiting_;  // the next one first
  std::deque<Untried> untried_;
  std::vector<Handler> handlers_;
  std::vector<SourceEvent> listeners_;
  std::optional<Variable<Value>> shownProgress_ = Variable<Value>();
  LkImportStats stats_;
  std::map<std::string, double> logged_;
  uint64_t sequence_ = 0;
  bool willPump_ = false;
  bool isImporting_ = false;
  bool isPaused_ = false;
  bool isCanceling_ = false;
  bool isAutoImporting_ = false;
  // Since the last completion.
  size_t success_ = 0, error_ = 0, duplicate_ = 0, processed_ = 0, total_ = 0;
};

std::vector<std::string> textsOf(const Table& list) {
  std::vector<std::string> texts;
  for (auto [place, text] : list) texts.emplace_back(text.text());
  return texts;
}

void start() {
  using namespace ImportMessages;
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;
  using Text = const std::string&;

  HxCurrentThread::setThreadPriority(Threads::Priority::low);
  auto& worker = Universe::current().state<ImportWorker>();
  HxDiagnosticLog::addLogSectionFunc([&worker] {
    return LogSection{"Import Metrics", "ImportMetrics", 1600, worker.stats().recentRuns(), true};
  });

  LkSystemNotifications::notificationStreamE("receiveThreadStats")
      ->onDataE([&worker](const Table& stats) { worker.stats().addThreadStats(stats); });

  onMessageNoCancel(importFolder, [&worker](Text catalog, Text user, Text folder, MaybeText album) {
    return worker.importPaths(catalog, user, {folder}, {.albumId = album.value_or("")});
  });
  onMessageNoCancel(importFile, [&worker](Text catalog, Text user, Text path, MaybeText album,
                                          MaybeText pref) {
    auto handler = worker.begin(catalog, user);
    handler->run()->setTotal(1);
    // Also one that has gone: whoever asked for it is told.
    worker.queueFile(handler, path,
                     {.albumId = album.value_or(""), .prefToSetForAssetAdd = pref.value_or("")});
    handler->markAllQueued();
    if (!LkImportUtils::isValidFilePath(path)) throw Error("Invalid filepath");
    return handler->requestP();
  });
  onMessageNoCancel(importFilesAndFolders, [&worker](Text catalog, Text user, const Table& paths,
                                                     std::optional<Table> options) {
    const Table chosen = options.value_or(Table());
    auto text = [&](const char* key) { return chosen[key].isText() ? chosen[key].toText() : ""; };
    return worker.importPaths(catalog, user, textsOf(paths),
                              {.wantsAutoCorrect = chosen["autoCorrect"].isTrue(),
                               .albumId = text("albumId"),
                               .eventName = text("eventName")});
  });
  onMessageNoCancel(importData,
                    [&worker](Text catalog, Text user, const Ref<DataBlob>& data, MaybeText path,
                              MaybeText, std::optional<bool> isCamera, MaybeText album) {
                      auto handler = worker.begin(catalog, user);
                      handler->run()->setTotal(1);
                      worker.queue(handler, {.filePath = path.value_or(""),
                                             .originalData = data,
                                             .isFromInAppCamera = isCamera.value_or(false),
                                             .albumId = album.value_or("")});
                      handler->markAllQueued();
                      return handler->requestP();
                    });
  onMessageNoCancel(importAssets, [&worker](Text catalog, Text user, const Table& urls, MaybeText,
                                            MaybeText album) {
    return worker.importAssets(catalog, user, urls, album);
  });
  onMessageNoCancel(importAsset,
                    [&worker](Text catalog, Text user, Text url, MaybeText, MaybeText album) {
                      return worker.importAssets(catalog, user, Table::list({url}), album);
                    });
  onMessageNoCancel(
      autoImport, [&worker](Text catalog, Text user) { return worker.autoImport(catalog, user); });
  onMessage(pauseImport, [&worker] { worker.setPaused(true); });
  onMessage(resumeImport, [&worker] { worker.setPaused(false); });
  onMessageNoCancel(cancelAllImportRequests, [&worker](MaybeText catalog) {
    worker.cancel(catalog, ImportWorker::Which::all);
  });
  onMessageNoCancel(cancelAllAutoImportRequests, [&worker](MaybeText catalog) {
    worker.cancel(catalog, ImportWorker::Which::automatic);
  });
  onMessage(getStatusCallback, [&worker] { return worker.listen(); });
  onMessage(progressB, [&worker] { return worker.progressB(); });
  onMessage(dumpImportStats, [&worker] { worker.stats().dump(); });
  onMessage(shouldPrintImportMetricsP,
            [&worker](Text name, double elapsed) { return worker.isWorthLogging(name, elapsed); });
}

}  // namespace

void LkImportJpegServiceEPInit::addTo(ModuleRegistry& registry) {
  registry.add(ImportMessages::kWorker, [](Module&) { start(); });
  // A diagnostic utility (HxDiagnosticLog::registerDiagnosticUtilityP), for threads that don't know
  // of imports.
  registry.add("LkImportJpegServiceMetrics", [](Module&) {
    HxRequestDispatcher::onMessage(
        ImportMessages::shouldPrintImportMetricsP,
        [worker = make<HxWorkerThread>(ImportMessages::kWorker)](const std::string& name,
                                                                 double elapsed) {
          return worker->requestP(ImportMessages::shouldPrintImportMetricsP(name, elapsed));
        });
  });
}

}  // namespace talvo
