#pragma once

// Takes the documents of a store into the tables of its index: which table is served next, how many
// documents are written at once, and when rows get their indexes. Nothing here waits: the map
// server asks the store for documents, and knows who needs which table.
//
// What fails raises an Error. Then all begins again with what the database holds.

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
  /// Reads how far the tables are. Gives those that have moved since that was known last.
  TableNames begin();
  /// The table whose next documents are to be taken; null if no table needs any.
  const TableIndexer* nextToServe();
  /// Maps the documents of a page that begins at `from`.
  void take(int64_t from, const Table& page);
  bool isWriteDue() const;
  /// Writes all that was taken. Gives the tables whose rows have changed, in more than what is nice
  /// to have.
  TableNames write();
  /// Whether a table that was filled without indexes has all its rows.
  bool lacksIndexes() const;
  /// Makes one index of such a table. Tells whether that table is complete.
  bool makeIndex();
  void forgetWaiting();

  /// By how many changes the tables are behind what is needed of them.
  int64_t changesBehind() const;

 private:
  void dropIndexesOfEmptyTables();

  const Ref<IndexDatabase> database_;
  Tables tables_;
  size_t documentsWaiting_ = 0;  // to be written
  size_t inTransaction_ = 1000;  // how many of them at once
  bool servedNear_ = false;
};

}  // namespace talvo
