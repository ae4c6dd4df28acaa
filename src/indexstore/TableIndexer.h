#pragma once

// One table of an index, and how far it has come: it calls the table's map with documents, in the
// order of their change counters, and writes what came of many of them at once. TableWriter.h
// decides when.
//
// An empty table is filled without indexes as long as no document comes twice: that is up to the
// change counter at which this began. It isn't complete until it has its indexes.

#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class HxSQLiteStatement;

class TableIndexer {
 public:
  TableIndexer(std::string name, const HxIndexStoreSchema::Declared& declared);
  const std::string& name() const noexcept { return name_; }

  /// The first change counter that isn't in the table yet.
  int64_t position() const noexcept { return position_; }
  /// The same once what waits is written: here the next page of documents begins.
  int64_t nextToTake() const noexcept { return next_; }
  bool isComplete() const noexcept { return !filledThru_; }
  bool isCurrentAt(int64_t next) const noexcept { return isComplete() && position_ >= next; }
  /// Whether only its indexes are missing.
  bool lacksOnlyIndexes() const noexcept { return filledThru_ && position_ >= *filledThru_; }
  /// Why its map can't go on; else empty.
  const std::string& fault() const noexcept { return fault_; }
  /// The position that somebody needs.
  int64_t target() const noexcept { return target_; }
  void setTarget(int64_t target) noexcept { target_ = target; }
  void needThru(int64_t target) noexcept { target_ = std::max(target_, target); }
  /// Whether it takes documents on its way there.
  bool needsDocuments() const noexcept {
    return fault_.empty() && next_ < target_ && (!filledThru_ || next_ < *filledThru_);
  }

  /// As the database has it.
  void beginAt(int64_t position, std::optional<int64_t> filledThru);
  void fillWithoutIndexes(int64_t thru) { filledThru_ = thru; }
  void complete() { filledThru_.reset(); }

  /// Maps the page's documents that it needs. `end` is where the page ends.
  void take(const Table& page, int64_t end);
  /// Whether rows, or at least a new position, wait to be written.
  bool isWaiting() const noexcept { return next_ != position_; }
  enum class Change : uint8_t { none, niceToHave, rows };
  /// Writes them within a transaction. Tells whether the documents' rows have changed.
  Change write(LkDatabase& database);
  void committed();
  void forgetWaiting();

  /// What its updates cost, if there were any.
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
    size_t firstRow;  // among those that wait
    size_t endOfRows;
  };
  Change writeRows(LkDatabase& database);
  Change writeDocument(LkDatabase& database, HxSQLiteStatement& stored, const Document& document);
  Change compare(const HxSQLiteStatement& stored, Args row) const;
  void countUpdate();

  const std::string name_;
  const HxIndexStoreSchema::Declared& declared_;
  const size_t width_;  // of a row
  const std::string select_;
  const std::string delete_;
  std::string insert_;

  int64_t position_ = 0;
  int64_t next_ = 0;
  int64_t target_ = 0;
  std::optional<int64_t> filledThru_;
  std::string fault_;

  Emit emit_;  // what waits
  std::vector<Document> documents_;
  double seconds_ = 0;  // that the update took so far
  Stats stats_;
};

}  // namespace talvo
