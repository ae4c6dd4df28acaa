#pragma once

// Keeps the tables of an index current with the documents of its store, on the index's worker, for
// those who need them. TableWriter.h writes the tables.
//
// Each write in a store takes the next number of its change counter. A table's *position* is the
// first number that it hasn't taken in yet. When somebody needs the table, the server pages through
// the documents from there on, calls the table's map with each, and writes the rows of many
// documents in one transaction. A table that nobody needs stays where it is.
//
// A map that raises an error stops its own table until the worker starts again. Whatever else fails
// (a full disk, a store that can't be read) is no table's fault: who waits gets the error, and the
// next request tries again. For those who follow a table that happens by itself after a pause.

#include "core/HxTimer.h"
#include "indexstore/IndexDatabase.h"
#include "indexstore/TableWriter.h"

namespace talvo {

class HxIndexStoreMapServer final : public Closeable {
 public:
  HxIndexStoreMapServer(Ref<IndexSource> documents, Ref<IndexDatabase> database);

  const HxIndexStoreSchema& schema() const noexcept { return database_->schema(); }

  // Each of these raises an Error for a table that isn't declared.

  using TableNames = TableWriter::TableNames;
  /// Resolves once the tables have taken in all that is in the store now.
  Promise<void> bringTablesUpToDateP(const TableNames& tables);
  /// Keeps the tables current for as long as somebody holds what this gives.
  [[nodiscard]] std::shared_ptr<void> follow(const TableNames& tables);
  /// Unknown until the store has told its change counter.
  Behavior<bool> isTableUpToDateB(const std::string& table);

  /// Sends the name of each table whose rows have changed, in more than what is nice to have.
  Event tableUpdatedE() const { return tableUpdatedE_->relayE(); }
  /// By how many numbers the tables that somebody needs are behind.
  Behavior<int64_t> sizeOfIndexQueueB() const { return queueSize_->relayB(); }
  bool isBehind() const { return queueSize_->valueNow() != 0; }

  /// Runs one SELECT statement on the tables as they are; see IndexDatabase.h.
  Rows query(std::string_view sql, Args arguments, const std::optional<Table>& tempIds);

  /// For the diagnostic log: what each table costs, the dearest first.
  Table indexUpdatePerformanceStats() const;
  std::string_view className() const noexcept override { return "HxIndexStoreMapServer"; }

 private:
  struct Needed {
    TableIndexer& table;
    unsigned followers = 0;
    Variable<Value> isUpToDate;
  };
  struct Waiter {
    std::vector<Needed*> tables;
    int64_t target;
    Ref<LkPromiseResolver> resolver;
    /// Nothing as long as it has to wait.
    std::optional<Outcome> result() const;
  };

  void onClose() override;
  /// Tells those who wait that they do so in vain.
  void refuseAll(const std::string& why);

  std::vector<Needed*> find(const char* operation, const TableNames& names);
  void followCounter();
  /// Tells all who wait or watch where the tables are.
  void tell();
  void tellOfUpdates(const TableNames& tables);

  // Each step waits for the store, then leads to the next one.
  void resume();
  void prepare();
  void begin(const Table& emptied);
  void askForPage();
  void takePage(int64_t from, const Table& page);
  /// One at a time, so that queries have their turn between them.
  void makeIndexes();

  // What may fail.
  void attempt(const std::function<void()>& work);
  void fail(const std::string& message);
  /// The database was damaged: those who wait get a new one.
  void startOver();
  void goBack();

  Log& log_;
  const Ref<IndexSource> documents_;
  const Ref<IndexDatabase> database_;
  TableWriter writer_;
  std::map<std::string, Needed, std::less<>> tables_;
  Behavior<int64_t> counter_;
  int64_t next_ = 0;  // the change counter as it was told last; 0 before
  std::vector<Waiter> waiters_;

  bool isReady_ = false;  // the database belongs to the documents, and has told its positions
  ActionSlot awaited_;    // from the store
  bool isMakingIndexes_ = false;
  HxTimer::Alarm pause_;

  SourceEvent tableUpdatedE_ = LkReactive::sourceE();
  Variable<int64_t> queueSize_{0};
};

}  // namespace talvo
