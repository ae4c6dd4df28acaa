#pragma once

// Updates one table of an index. It calls the table's map function with documents, in the order of
// their change counters, and writes the rows of many documents at once. TableWriter.h decides when.
//
// An empty table is filled without indexes, which is faster. This works as long as no document
// comes twice, which is up to the change counter at which the filling began. The table is complete
// once it has its indexes.

#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class HxSQLiteStatement;

class TableIndexer {
 public:
  TableIndexer(std::string name, const HxIndexStoreSchema::Declared& declared);
  const std::string& name() const noexcept { return name_; }

  /// The first change counter that the table doesn't include yet.
  int64_t position() const noexcept { return position_; }
  /// The position that the table will have when all pending rows are written. The next page of
  /// documents begins here.
  int64_t nextToMap() const noexcept { return next_; }
  bool isComplete() const noexcept { return !filledThru_; }
  bool isCurrentAt(int64_t next) const noexcept { return isComplete() && position_ >= next; }
  /// Whether the table has all its rows, and only its indexes are missing.
  bool lacksOnlyIndexes() const noexcept { return filledThru_ && position_ >= *filledThru_; }
  /// Why the map function has failed; empty if it hasn't.
  const std::string& fault() const noexcept { return fault_; }
  /// The position that the table has to reach for the queries and clients that use it.
  int64_t target() const noexcept { return target_; }
  void setTarget(int64_t target) noexcept { target_ = target; }
  void needThru(int64_t target) noexcept { target_ = std::max(target_, target); }
  /// Whether the table has to take more documents to reach its target.
  bool needsDocuments() const noexcept {
    return fault_.empty() && next_ < target_ && (!filledThru_ || next_ < *filledThru_);
  }

  /// Sets the position that the database has for the table. `filledThru` is the change counter up
  /// to which the table is filled without indexes; std::nullopt if it has its indexes.
  void beginAt(int64_t position, std::optional<int64_t> filledThru);
  void fillWithoutIndexes(int64_t thru) { filledThru_ = thru; }
  void complete() { filledThru_.reset(); }

  /// Calls the map function with those documents of a page that the table needs. The page ends
  /// before the change counter `end`.
  void mapPage(const Table& page, int64_t end);
  /// Whether rows, or at least a new position, have to be written.
  bool hasPendingWrite() const noexcept { return next_ != position_; }
  /// What a write has changed in the rows: nothing, only `niceToHave` fields, or more.
  enum class Change : uint8_t { none, niceToHave, rows };
  /// Writes the pending rows. It has to run within a transaction; call `committed` after that.
  Change write(LkDatabase& database);
  void committed();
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
    size_t firstRow;  // position in the values of `emit_`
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

  int64_t position_ = 0;
  int64_t next_ = 0;
  int64_t target_ = 0;
  std::optional<int64_t> filledThru_;
  std::string fault_;

  Emit emit_;  // rows that aren't written yet
  std::vector<Document> documents_;
  double seconds_ = 0;  // how long the current update has taken so far
  Stats stats_;
};

}  // namespace talvo
