#pragma once

// What waits to be imported, for all catalogs, and what becomes of it: the import worker's state.
// ImportMessages.h tells in which order items come, and what is posted. Each goes through the steps
// of ImportSteps.h, one after the other, while ImportReader.h reads the next.

#include <deque>

#include "import/ImportItem.h"
#include "import/LkImportHandler.h"
#include "import/LkImportJpegServiceMetrics.h"
#include "reactive/LkReactive.h"

namespace talvo {

class ImportQueue final : public ModuleState {
 public:
  using Handler = Ref<LkImportHandler>;
  using MaybeText = std::optional<std::string>;

  void letGo() override;

  // Requests.

  Handler begin(const std::string& catalogId, const std::string& userId, bool isAutomatic = false);
  void enqueue(const Handler& handler, ImportItem item);
  /// A file that can't be imported by its name is told at the end.
  void queueFilePath(const Handler& handler, const std::string& path, ImportItem item);

  // What they bring (ImportQueue_requests.cpp).

  /// The files of all paths, those in folders too.
  AnyPromise importPaths(const std::string& catalogId, const std::string& userId,
                         const std::vector<std::string>& paths, const ImportItem& pattern);
  AnyPromise importAssets(const std::string& catalogId, const std::string& userId,
                          const Table& urls, const MaybeText& albumId);
  AnyPromise autoImport(const std::string& catalogId, const std::string& userId);
  /// Keeps the shot before it does anything else.
  AnyPromise importShot(const std::string& catalogId, const std::string& userId,
                        const ImportItem& shot);
  /// From now on, whoever signs in gets the shots that were kept but not imported.
  void takeUpShots();

  /// `all` leaves the shots of cameras, which the user can't choose again.
  enum class Which : uint8_t { all, automatic, shotsToo };
  void cancel(const MaybeText& catalogId, Which which);
  void setPaused(bool isPaused);

  // What becomes of them.

  Event listen();
  Behavior<Value> progressB() const { return (*shownProgress_)->relayB(); }
  LkImportStats& stats() noexcept { return stats_; }
  LkImportJpegServiceMetrics& metrics() noexcept { return metrics_; }

 private:
  struct Entry {
    Handler handler;
    ImportItem item;
    Promise<Table> reading = {};
    void read();
  };
  struct Untried {
    const char* status;
    std::string path;
    std::string message;
    std::shared_ptr<LkImportStats::Run> run;
  };

  /// What comes of an item that isn't even tried is told at the end.
  void settle(const Handler& handler, const char* status, const std::string& path,
              const std::string& message = {});
  /// Gives how many files there were.
  size_t addPaths(const Handler& handler, const std::vector<std::string>& paths,
                  const ImportItem& pattern);
  /// Those that the catalog doesn't have. The others only go into the album.
  Running<void> addAssetsP(Handler handler, Table urls, MaybeText albumId);
  Promise<void> addAssetP(Handler handler, std::string url, MaybeText albumId);
  /// For some the disk was too full, for instance.
  void takeUpShotsOf(const std::string& userId);
  bool isWaiting(const std::string& keptPath) const;
  /// What automatic import hasn't offered the catalog yet.
  Running<void> addNewAssetsP(Handler handler);
  Promise<void> addEachNewAssetP(Handler handler);

  /// Between two items messages are handled: pauses, cancels, new requests.
  void pumpLater();
  void pump();
  void import(Entry entry);
  void report(const Entry& entry, const Outcome& outcome);
  void complete();

  Table progress() const;
  Table results() const;
  void post(const char* status, const std::string& path = {}, const Value& record = {});
  void postProgress(const char* status);

  std::map<std::pair<double, uint64_t>, Entry> waiting_;  // the next one first
  std::deque<Untried> untried_;
  std::vector<Handler> handlers_;
  std::vector<SourceEvent> listeners_;
  Behavior<std::optional<std::string>> currentUserId_;
  std::optional<Variable<Value>> shownProgress_ = Variable<Value>();
  LkImportStats stats_;
  LkImportJpegServiceMetrics metrics_;
  uint64_t sequence_ = 0;
  bool willPump_ = false;
  bool isImporting_ = false;
  std::string keptPathInWork_;
  bool isPaused_ = false;
  bool isCanceling_ = false;
  bool isAutoImporting_ = false;
  Handler autoImport_;  // the latest
  // Since the last completion.
  size_t success_ = 0, error_ = 0, duplicate_ = 0;
};

}  // namespace talvo
