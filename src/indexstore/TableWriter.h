#pragma once

// Writes the documents of a store to the tables of its index. This class decides which table is
// updated next, how many documents are written at once, and when a table gets its SQL indexes.
// Nothing here waits: the map server reads the documents from the store, and knows which tables are
// in use.
//
// Every failure raises an Error. After that, `begin` starts again from what the database contains.

#include "indexstore/IndexDatabase.h"
#include "indexstore/TableIndexer.h"

namespace talvo {

class TableWriter {
 public:
  explicit TableWriter(Ref<IndexDatabase> database);

  using Tables = std::map<std::string, TableIndexer, std::less<>>;
  Tables& tables() noexcept { return tables_; }
  const Tables& tables() const noexcept { return tables_; }

  using TableNames = std::vector<std::string>;
  /// Reads from the database how far each table is. Returns the tables for which that has changed
  /// since it was last known.
  TableNames begin();
  /// Returns the table whose next documents have to be read; null if no table needs any.
  const TableIndexer* nextToServe();
  /// Passes the documents of a page to the map functions of tables that need them. The page begins
  /// at the change counter `from`.
  void mapPage(int64_t from, const Table& page);
  /// Whether it is time to write the rows of all documents that were mapped.
  bool isWriteDue() const;
  /// Writes the rows of all documents that were mapped. Returns the tables whose rows have changed;
  /// changes in `niceToHave` fields don't count.
  TableNames write();
  /// Whether any table has all its rows, but not yet its SQL indexes.
  bool lacksSqlIndexes() const;
  /// Creates one missing SQL index of a table that has all its rows. Returns true once the table
  /// has all of its SQL indexes.
  bool makeSqlIndex();
  /// Drops all rows that aren't written yet.
  void discardPending();

  /// The number of changes in the store that tables in use don't contain yet.
  int64_t changesBehind() const;

 private:
  void dropSqlIndexesOfEmptyTables();

  const Ref<IndexDatabase> database_;
  Tables tables_;
  size_t pendingDocuments_ = 0;  // mapped, but not written yet
  size_t batchSize_ = 1000;      // how many documents are written at once
  bool servedNear_ = false;
};

}  // namespace talvo
