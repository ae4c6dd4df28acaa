#pragma once

// Updates one table of an index. (An index is a set of tables that are filled from the documents of
// a store; see HxIndexStoreSchema.h. The indexes that SQLite has on a table are called SQL
// indexes.)
//
// The store numbers all changes of its documents: a document that is changed gets the next *change
// counter*. The indexer calls the table's map function with the documents in this order, and writes
// the rows of many documents at once. Three change counters say how far it is. Each is the end of a
// part, and doesn't belong to it:
//
//      writtenUntil              mappedUntil              neededUntil
//   ────────┴─────────────────────────┴────────────────────────┴──────▶ documents by change counter
//    rows are     map function was called,    documents are still
//    in the table  rows aren't written yet      to be read
//
// An empty table starts with a bulk load: it is filled without its SQL indexes, which is faster, up
// to `bulkLoadUntil`, the store's change counter at that time. A document that is changed meanwhile
// gets a later number, and is mapped after the bulk load, perhaps for the second time. So the bulk
// load itself never has to replace rows. When it has ended, the SQL indexes are created. Only then
// does the table count as up to date, and takes later documents.
//
// TableWriter.h decides when all of this happens.

#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class HxSQLiteStatement;

class TableIndexer {
 public:
  TableIndexer(std::string name, const HxIndexStoreSchema::Declared& declared);
  const std::string& name() const noexcept { return name_; }

  int64_t writtenUntil() const noexcept { return writtenUntil_; }
  int64_t mappedUntil() const noexcept { return mappedUntil_; }
  /// How far the queries and clients that use the table need it.
  int64_t neededUntil() const noexcept { return neededUntil_; }
  void setNeededUntil(int64_t end) noexcept { neededUntil_ = end; }
  /// Moves `neededUntil` to `end`, unless it is later already.
  void needUntil(int64_t end) noexcept { neededUntil_ = std::max(neededUntil_, end); }
  /// Whether documents have to be read for the table.
  bool needsDocuments() const noexcept {
    return fault_.empty() && mappedUntil_ < neededUntil_ &&
           (!bulkLoadUntil_ || mappedUntil_ < *bulkLoadUntil_);
  }
  /// Whether the table includes all documents before the change counter `end`.
  bool isUpToDateAt(int64_t end) const noexcept { return !isBulkLoading() && writtenUntil_ >= end; }
  /// Why the map function has failed; empty if it hasn't. The table isn't updated any more then.
  const std::string& fault() const noexcept { return fault_; }

  bool isBulkLoading() const noexcept { return bulkLoadUntil_.has_value(); }
  void beginBulkLoad(int64_t until) { bulkLoadUntil_ = until; }
  void endBulkLoad() { bulkLoadUntil_.reset(); }
  /// Whether a bulk load has written all of its rows, so that the SQL indexes can be created.
  bool lacksOnlySqlIndexes() const noexcept {
    return bulkLoadUntil_ && writtenUntil_ >= *bulkLoadUntil_;
  }

  /// Continues from what the database has recorded for the table. `bulkLoadUntil` is std::nullopt
  /// if the table has its SQL indexes.
  void beginAt(int64_t writtenUntil, std::optional<int64_t> bulkLoadUntil);

  /// Calls the map function with the documents of a page, from `mappedUntil` on. The page has all
  /// documents before the change counter `end`.
  void mapPage(const Table& page, int64_t end);
  /// Whether rows, or at least a new `writtenUntil`, have to be written.
  bool hasPendingWrite() const noexcept { return mappedUntil_ != writtenUntil_; }
  /// What a write has changed in the rows: nothing, only the less important fields that the table
  /// declares as `niceToHave`, or more.
  enum class Change : uint8_t { none, niceToHave, rows };
  /// Writes the pending rows, within a transaction of the caller.
  Change write(LkDatabase& database);
  /// Called after the transaction: moves `writtenUntil` to `mappedUntil`.
  void committed();
  /// Drops the pending rows: moves `mappedUntil` back to `writtenUntil`.
  void discardPending();

  /// How many updates the table had, and how many seconds they took.
  struct Stats {
    unsigned count = 0;
    double min = 0;
    double max = 0;
    double total = 0;
    unsigned niceToHaveUpdatesIgnored = 0;
  };
  const Stats& stats() const noexcept { return stats_; }

 private:
  struct Document {
    Value id;
    size_t firstRow;  // where its rows begin in the values of `emit_`
    size_t endOfRows;
  };
  Change writeRows(LkDatabase& database);
  Change writeDocument(LkDatabase& database, HxSQLiteStatement& stored, const Document& document);
  Change compare(const HxSQLiteStatement& stored, Args row) const;
  void countUpdate();

  const std::string name_;
  const HxIndexStoreSchema::Declared& declared_;
  const size_t width_;  // number of columns
  const std::string select_;
  const std::string delete_;
  std::string insert_;

  int64_t writtenUntil_ = 0;
  int64_t mappedUntil_ = 0;
  int64_t neededUntil_ = 0;
  std::optional<int64_t> bulkLoadUntil_;
  std::string fault_;

  Emit emit_;  // rows that aren't written yet
  std::vector<Document> documents_;
  double seconds_ = 0;  // how long the current update has taken so far
  Stats stats_;
};

}  // namespace talvo
