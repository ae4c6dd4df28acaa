#pragma once

// The import worker's queue of items, for all catalogs. ImportMessages.h says in which order items
// are imported, and which events are posted. Each item goes through the steps of ImportSteps.h
// while ImportReader.h already reads the next one.

#include <deque>
#include <set>

#include "import/ImportItem.h"
#include "import/LkImportHandler.h"
#include "import/LkImportJpegServiceMetrics.h"
#include "reactive/LkReactive.h"

namespace talvo {

class ImportQueue final : public ModuleState {
 public:
  using Handler = Ref<LkImportHandler>;
  using Kind = LkImportHandler::Kind;
  using MaybeText = std::optional<std::string>;

  void releaseObjects() override;

  // Requests.

  /// Starts an import request, to which items can be added. Raises an Error unless the user is
  /// signed in.
  Handler begin(const std::string& catalogId, const std::string& userId,
                Kind kind = Kind::selected);
  void enqueue(const Handler& handler, ImportItem item);
  /// Adds a file to the request. If its extension isn't supported, returns false, and reports the
  /// file as failed at the end.
  bool queueFilePath(const Handler& handler, const std::string& path, ImportItem item);

  // Complete requests (ImportQueue_requests.cpp). Their promises resolve when the request has
  // ended.

  /// Imports files, and all files below folders. `pattern` has the properties that all items share.
  AnyPromise importPaths(const std::string& catalogId, const std::string& userId,
                         const std::vector<std::string>& paths, const ImportItem& pattern);
  AnyPromise importAssets(const std::string& catalogId, const std::string& userId,
                          const Table& urls, const MaybeText& albumId);
  AnyPromise autoImport(const std::string& catalogId, const std::string& userId);
  /// Imports a photo that arrived as bytes. Stores it in a file before doing anything else, and
  /// fails if that isn't possible.
  AnyPromise importShot(const std::string& catalogId, const std::string& userId,
                        const ImportItem& shot);
  /// For the current user, and whenever a user signs in: imports the shots that were kept but not
  /// imported yet, and remembers the files that weren't imported because the app ended.
  void catchUpOnSignIn();

  /// Only `all` also cancels the import of camera shots, which the user couldn't select again.
  enum class Which : uint8_t { exceptShots, automatic, all };
  void cancel(const MaybeText& catalogId, Which which);
  void setPaused(bool isPaused);
  /// Stores how many selected files of each user are still waiting. If the app ends before they are
  /// imported, the next start adds them to those that were skipped (`rememberUnfinished`). Call
  /// this when the thread ends.
  void storePending();

  // Progress and statistics.

  Event listen();
  Behavior<std::optional<Table>> progressB() const { return (*shownProgress_)->relayB(); }
  LkImportStats& stats() noexcept { return stats_; }

 private:
  struct Entry {
    Handler handler;
    ImportItem item;
    Promise<Table> reading = {};
    void read();
  };
  /// The result of an item that doesn't go through the queue.
  enum class Result : uint8_t {
    duplicate,
    addedToAlbum,  ///< a duplicate, too
    invalid,
    unreadable,  ///< should be imported again
  };
  struct PendingReport {
    Result result;
    std::string path;
    std::string message;
    std::shared_ptr<LkImportStats::Run> run;
  };

  /// Records a result, which is reported when the queue is empty.
  void reportAtEnd(const Handler& handler, Result result, const std::string& path,
                   const std::string& message = {});
  /// Adds files, and all files below folders, to the request. Returns how many there were.
  size_t addPaths(const Handler& handler, const std::vector<std::string>& paths,
                  const ImportItem& pattern);
  /// Adds to the request those assets that the catalog lacks. Adds the others only to the album.
  Running<void> addAssetsP(Handler handler, Table urls, MaybeText albumId);
  Promise<void> addAssetP(Handler handler, std::string url, MaybeText albumId);
  /// Imports the shots of a user that were kept but not imported, for example because the disk was
  /// full. One that is still waiting in the queue is then found to be a duplicate, or gone.
  void importKeptShots(const std::string& userId);
  /// If the app has ended during an import, adds the files that were still waiting to those that
  /// were skipped, so that the user hears of them.
  void rememberUnfinished(const std::string& userId);
  /// Adds to the request those assets that no automatic import has processed yet.
  Running<void> addNewAssetsP(Handler handler);
  Promise<void> addEachNewAssetP(Handler handler);

  /// Calls `pump` at the next idle step. So the worker can handle messages between two items, such
  /// as a pause or a new request.
  void pumpLater();
  void pump();
  void import(Entry entry);
  /// After a failure, whether another import of the same file may succeed, for example because the
  /// memory card was removed too early.
  static bool isWorthRepeating(const Entry& entry);
  void report(const Entry& entry, const Outcome& outcome);
  void complete();

  Table progress() const;
  Table results() const;
  void post(const char* status, const std::string& path = {}, const Value& record = {});
  void postProgress(const char* status);

  std::map<std::pair<double, uint64_t>, Entry> waiting_;  // the next one first
  std::deque<PendingReport> pendingReports_;
  std::vector<Handler> handlers_;
  std::vector<Handler> endedHandlers_;  // since the last completion
  std::vector<SourceEvent> listeners_;
  Behavior<std::optional<std::string>> currentUserId_;
  std::optional<Variable<std::optional<Table>>> shownProgress_ = Variable<std::optional<Table>>();
  LkImportStats stats_;
  LkImportJpegServiceMetrics& metrics_ = LkImportJpegServiceMetrics::current();
  uint64_t sequence_ = 0;
  bool willPump_ = false;
  bool isImporting_ = false;
  bool isPaused_ = false;
  bool isCanceling_ = false;
  Handler autoImport_;                    // the latest automatic import since the last completion
  std::set<std::string> reportedAssets_;  // URLs of assets that an automatic import couldn't read
  std::set<std::string> usersSeen_;       // for whom `rememberUnfinished` has been called
  double storesPendingFrom_ = 0;          // at most once a second
  // Counts since the last completion.
  size_t success_ = 0, error_ = 0, repeatable_ = 0, duplicate_ = 0;
};

}  // namespace talvo
