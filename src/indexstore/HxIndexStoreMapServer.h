#pragma once

// Keeps the tables of an index up to date with the documents of its store, as long as somebody
// needs them. It runs on the index's worker thread. TableWriter.h writes the tables.
//
// Each write in a store takes the next number of its change counter. TableIndexer.h describes how
// far a table is by such numbers. When somebody needs the table, the server reads the documents
// that it doesn't include yet, page by page. It calls the table's map function with each document,
// and writes the rows of many documents in one transaction. A table that nobody needs isn't
// updated.
//
// If a map function raises an Error, its table isn't updated until the worker starts again. Any
// other failure (a full disk, a store that can't be read) isn't the fault of a table. Waiting
// callers get the error, and the next request tries again. For tables that somebody follows, the
// server tries again by itself after a pause.

#include "core/HxTimer.h"
#include "indexstore/IndexDatabase.h"
#include "indexstore/TableWriter.h"

namespace talvo {

class HxIndexStoreMapServer final : public Closeable {
 public:
  HxIndexStoreMapServer(Ref<IndexSource> documents, Ref<IndexDatabase> database);

  const HxIndexStoreSchema& schema() const noexcept { return database_->schema(); }

  // These three functions raise an Error for a table that isn't declared.

  using TableNames = TableWriter::TableNames;
  /// Resolves once the tables include all documents that are in the store now.
  Promise<void> bringTablesUpToDateP(const TableNames& names);
  /// Keeps the tables up to date for as long as somebody holds the returned pointer.
  [[nodiscard]] std::shared_ptr<void> follow(const TableNames& names);
  /// Whether the table includes all documents. False until that is known, and after a failure.
  Behavior<bool> isTableUpToDateB(const std::string& table);

  /// Sends the name of each table whose rows have changed. Changes in `niceToHave` fields don't
  /// count.
  Event tableUpdatedE() const { return tableUpdatedE_->relayE(); }
  /// The number of changes in the store that tables in use don't contain yet.
  Behavior<int64_t> sizeOfIndexQueueB() const { return queueSize_->relayB(); }

  /// Runs one SELECT statement on the tables as they are now; see IndexDatabase.h.
  Rows query(std::string_view sql, Args arguments, const std::optional<Table>& tempIds);

  /// For the diagnostic log: how long the updates of each table took, the slowest table first.
  Table indexUpdatePerformanceStats() const;
  std::string_view className() const noexcept override { return "HxIndexStoreMapServer"; }

 private:
  /// A table, and how many callers follow it.
  struct Needed {
    TableIndexer& table;
    unsigned followers = 0;
    Variable<bool> isUpToDate{false};
  };
  /// A caller who waits for tables to be up to date.
  struct Waiter {
    std::vector<Needed*> tables;
    int64_t target;
    Ref<LkPromiseResolver> resolver;
    /// The outcome for this caller; std::nullopt as long as the caller has to wait.
    std::optional<Outcome> result() const;
  };

  void onClose() override;
  /// Resolves all waiting promises with an error.
  void rejectWaiters(const std::string& why);

  std::vector<Needed*> find(const char* operation, const TableNames& names);
  void followCounter();
  /// Resolves the promises whose tables are up to date, and updates `isTableUpToDateB`.
  void notifyWaiters();
  void postUpdates(const TableNames& tables);

  // The steps of an update. Each waits for the store, then starts the next one.
  void resume();
  void prepare();
  void begin(const Table& emptied);
  void requestPage();
  void processPage(int64_t from, const Table& page);
  /// Creates missing SQL indexes, one at a time, so that queries can run in between.
  void makeSqlIndexes();

  // Failures.
  /// Runs the work. If it raises an Error, calls `startOver` for a damaged database, or else
  /// `fail`.
  void attempt(const std::function<void()>& work);
  void fail(const std::string& message);
  /// Creates a damaged database anew. Waiting callers go on waiting for it.
  void startOver();
  void discardProgress();

  Log& log_;
  const Ref<IndexSource> documents_;
  const Ref<IndexDatabase> database_;
  TableWriter writer_;
  std::map<std::string, Needed, std::less<>> tables_;
  Behavior<int64_t> counter_;
  int64_t next_ = 0;  // the store's latest change counter; 0 until it is known
  std::vector<Waiter> waiters_;

  // Whether the database matches the store, and `writtenUntil` of all tables is known.
  bool isReady_ = false;
  ActionSlot awaited_;  // the request that the store is answering
  bool isMakingSqlIndexes_ = false;
  HxTimer::Alarm pause_;

  SourceEvent tableUpdatedE_ = LkReactive::sourceE();
  Variable<int64_t> queueSize_{0};
};

}  // namespace talvo
