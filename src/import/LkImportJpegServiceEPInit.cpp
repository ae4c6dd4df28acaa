/*
 * Sets up the import worker: start fetches the one ImportQueue of this universe and connects
 * messages, notifications and the diagnostic log to it. The handlers hold no state of their own.
 * They turn optional message arguments into the values that the queue takes, and return the
 * queue's promise or behavior to the sender where there is one. Only importFile drives a request
 * by itself, step by step.
 */
#include "import/LkImportJpegServiceEPInit.h"

#include "core/ModuleRegistry.h"
#include "import/ImportMessages.h"
#include "import/ImportQueue.h"
#include "platform/HxCurrentThread.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkDate.h"
#include "util/LkSystemNotifications.h"

namespace talvo {

namespace {

// Keeps the order of the list and drops its indices.
std::vector<std::string> textsOf(const Table& list) {
  std::vector<std::string> texts;
  for (auto [index, text] : list) texts.emplace_back(text.text());
  return texts;
}

void start() {
  using namespace ImportMessages;
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;
  using Text = const std::string&;
  using MaybeText = std::optional<std::string>;

  HxCurrentThread::setThreadPriority(Threads::Priority::low);
  // Loading this module makes the worker answer shouldPrintImportMetricsP, from the counts of its
  // own universe.
  ModuleRegistry::load(LkImportJpegServiceMetrics::kModule);
  // The handlers below capture this queue by reference, so it has to outlive them.
  auto& queue = Universe::current().state<ImportQueue>();
  HxDiagnosticLog::addLogSectionFunc([&queue] {
    return LogSection{"Import Metrics", "ImportMetrics", 1600, queue.stats().recentImportStats(),
                      true};
  });

  // Statistics about threads arrive as notifications, some time after a run has asked for them at
  // a checkpoint. The queue's stats offer them to each run they keep, and the run decides whether
  // it still wants them.
  LkSystemNotifications::notificationStreamE("receiveThreadStats")
      ->onDataE([&queue](const Table& stats) { queue.stats().addThreadStats(stats); });

  queue.catchUpOnSignIn();
  // Requests that are pending when the thread ends would be lost without this call.
  HxCurrentThread::registerTerminateHandler([&queue] { queue.storePending(); });

  // A single folder goes the same way as a list of paths. A missing album becomes an empty
  // albumId.
  onMessageNoCancel(importFolder, [&queue](Text catalog, Text user, Text folder, MaybeText album) {
    return queue.importPaths(catalog, user, {folder}, {.albumId = album.value_or("")});
  });
  onMessageNoCancel(importFile, [&queue](Text catalog, Text user, Text path, MaybeText album,
                                         MaybeText pref) {
    auto handler = queue.begin(catalog, user);
    // This precedes the queuing because updateTotalQueued also overwrites the pending count, and
    // would undo a result that had been counted before.
    handler->run()->updateTotalQueued(1);
    // A file that no longer exists is queued, too, so that its failure is reported.
    const bool isValid = queue.queueFilePath(
        handler, path, {.albumId = album.value_or(""), .prefToSetForAssetAdd = pref.value_or("")});
    // This has to happen even for an invalid path: without it the handler would never close by
    // itself. Only then does the error go to the sender, in place of the promise.
    handler->markAllQueued();
    if (!isValid) throw Error("Invalid filepath");
    return handler->requestP();
  });
  onMessageNoCancel(importFilesAndFolders, [&queue](Text catalog, Text user, const Table& paths,
                                                    std::optional<Table> options) {
    // Without options the lookups below read an empty table, so they need no check of their own.
    const Table chosen = options.value_or(Table());
    auto text = [&](const char* key) { return chosen[key].textOrEmpty(); };
    return queue.importPaths(catalog, user, textsOf(paths),
                             {.wantsAutoCorrect = chosen["autoCorrect"].isTrue(),
                              .albumId = text("albumId"),
                              .eventName = text("eventName")});
  });
  // The unnamed parameter keeps those after it at their positions in the message. Only a photo
  // from the camera gets a time, taken when the message is handled; if isCamera is false or
  // missing, inAppCameraTime stays empty.
  onMessageNoCancel(
      importData, [&queue](Text catalog, Text user, const Ref<DataBlob>& data, MaybeText path,
                           MaybeText, std::optional<bool> isCamera, MaybeText album) {
        return queue.importShot(
            catalog, user,
            {.filePath = path.value_or(""),
             .originalData = data,
             .inAppCameraTime =
                 isCamera.value_or(false) ? std::optional(LkDate::timeNow()) : std::nullopt,
             .albumId = album.value_or("")});
      });
  onMessageNoCancel(importAssets, [&queue](Text catalog, Text user, const Table& urls, MaybeText,
                                           MaybeText album) {
    return queue.importAssets(catalog, user, urls, album);
  });
  // Wraps the URL in a list of one, so that single assets and lists share one path through the
  // queue.
  onMessageNoCancel(importAsset,
                    [&queue](Text catalog, Text user, Text url, MaybeText, MaybeText album) {
                      return queue.importAssets(catalog, user, Table::list({url}), album);
                    });
  onMessageNoCancel(autoImport,
                    [&queue](Text catalog, Text user) { return queue.autoImport(catalog, user); });
  onMessage(pauseImport, [&queue] { queue.setPaused(true); });
  onMessage(resumeImport, [&queue] { queue.setPaused(false); });
  // This request and the next differ only in which requests they select. The optional catalog is
  // passed on as it is, even when it's missing.
  onMessageNoCancel(cancelAllImportRequests, [&queue](MaybeText catalog) {
    queue.cancel(catalog, ImportQueue::Which::exceptShots);
  });
  onMessageNoCancel(cancelAllAutoImportRequests, [&queue](MaybeText catalog) {
    queue.cancel(catalog, ImportQueue::Which::automatic);
  });
  onMessage(getStatusCallback, [&queue] { return queue.listen(); });
  onMessage(progressB, [&queue] { return queue.progressB(); });
  onMessage(dumpImportStats, [&queue] { queue.stats().dump(); });
}

}  // namespace

void LkImportJpegServiceEPInit::addTo(ModuleRegistry& registry) {
  registry.add(ImportMessages::kWorker, [](Module&) { start(); });
}

}  // namespace talvo
