#pragma once

// The definition of an index. An index is a set of SQLite tables that are filled from the documents
// of one store. Its definition declares the tables, each with a map function that converts a
// document to rows:
//
//   HxIndexStoreSchema schema;
//   schema.addTable({.sql = "CREATE TABLE aspectRatio( aspectRatio )",
//                    .mapVersion = "2",
//                    .map = [](const Table& asset, Emit& emit) {
//                      auto width = kWidth.in(asset), height = kHeight.in(asset);
//                      if (width && height && *height > 0) emit(*width / *height);
//                    }});
//   schema.addIndex("CREATE INDEX aspectRatio_ratio ON aspectRatio( aspectRatio )");
//
// Each table has two more columns in front of its own: `docId`, the document's id, and `validRev`,
// the change counter of the document from which the row was created. Both have an SQL index.
//
// A map function gets documents of every type, also deleted ones, as either kind of store returns
// them: the id is under `_id` or `_docId`. The rows may depend on the document alone, because the
// function is called again only when the document changes. Whoever changes a map function has to
// change its `mapVersion` too: the table is then emptied and filled again. This also happens when
// the text of its CREATE TABLE statement changes, even by a space. So leave that text as it is:
// refilling the tables of a large library takes every device minutes.
//
// The database file has the declared tables, `schemaVersion` (LkDatabaseSchema.h), and these:
//
//   indexStatus              a row for each declared table
//     indexTableName         its name
//     needsUpdateFrom        the first change counter that the table doesn't include
//     sqlSchemaHash, mapFunctionHash      change with its definition
//   localState               values with the columns name and value
//     "docStoreCrossCheck"   see IndexDatabase.h
//     "filledThru tags"      exists during the bulk load of the table `tags` (TableIndexer.h), and
//                            is the change counter where it ends
//
// Rows are written in the same transaction as `needsUpdateFrom`. After an edit gave a photo the
// change counter 229, each table in use has 230 there, and the photo's new rows have the `validRev`
// 229. A row whose values stayed the same keeps its number. Tables that nobody uses stay behind.
// After a power failure the last transactions may be missing; the tables then take the same
// documents again.
//
// HxIndexStoreImp.h describes how a definition gets its worker. A mistake in a definition raises an
// Error.

#include <functional>
#include <map>
#include <set>

#include "core/Call.h"
#include "core/Ref.h"

namespace talvo {

class LkDatabase;

/// Takes the rows of one document. Each row has the values of the table's own columns, in their
/// order. A missing value becomes NULL, and so does one that a column can't hold: a table, or a
/// number that isn't finite. Values past the last column are dropped.
class Emit {
 public:
  explicit Emit(size_t columns) : columns_(columns) {}

  template <class... T>
  void operator()(const T&... values) {
    Value row[] = {Value(values)..., Value()};
    addRow({row, sizeof...(T)});
  }
  void operator()(Args row) { addRow(row); }

  /// The values of all rows so far, row after row, as they are stored.
  const std::vector<Value>& values() const noexcept { return values_; }

 private:
  friend class TableIndexer;
  void addRow(Args row);

  size_t columns_;
  Values document_;  // what every row begins with
  std::vector<Value> values_;
};

/// A table of an index, declared by SQL or by a name and fields.
struct IndexTable {
  /// A statement such as "CREATE TABLE keywords( keyword )". It may have commas only between
  /// columns.
  std::string sql = {};
  std::string tableName = {};
  std::vector<std::string> fields = {};
  /// Fields that change often and matter little. If a document's only row differs in these fields
  /// alone, live queries aren't run again.
  std::vector<std::string> niceToHave = {};
  std::string mapVersion = {};
  std::function<void(const Table& document, Emit& emit)> map = {};
};

class HxIndexStoreSchema {
 public:
  void addTable(IndexTable table);
  /// Declares a further SQL index, as a CREATE INDEX statement. It replaces an earlier one of the
  /// same name.
  void addIndex(std::string sql);

  /// A declared table.
  struct Declared {
    std::string sql;              // with all columns
    size_t columns;               // number of its own columns
    std::set<size_t> niceToHave;  // positions among its own columns, from 0
    std::function<void(const Table&, Emit&)> map;
    std::string sqlSchemaHash;
    std::string mapFunctionHash;
  };
  const std::map<std::string, Declared, std::less<>>& tables() const noexcept { return tables_; }

  // The index database. While it is open, it also has the temporary table TEMP_ids.

  /// Opens the database, and creates missing tables and SQL indexes. Tables that have another
  /// definition are replaced. Raises the errors of LkDatabase.
  Ref<LkDatabase> openOrCreateDatabaseAtPath(std::string_view path) const;
  /// Empties the tables that are new or whose definition has changed; with `forceRefresh`, all
  /// tables. They have to be filled from the first document on. Returns their names.
  std::vector<std::string> resetTablesIfNecessary(LkDatabase& database,
                                                  bool forceRefresh = false) const;

  // An empty table is filled fastest while it has no SQL indexes: in a bulk load. The database
  // records which tables are being loaded, and up to which change counter.

  /// Drops the table's SQL indexes, for a bulk load up to the change counter `until`.
  void dropSqlIndexes(LkDatabase& database, std::string_view table, int64_t until) const;
  /// Returns the tables in a bulk load, each with the change counter up to which it goes.
  std::map<std::string, int64_t> bulkLoadUntil(LkDatabase& database) const;
  /// Creates one missing SQL index of the table. If none is missing, records that the table's bulk
  /// load has ended, and returns false.
  bool makeSqlIndex(LkDatabase& database, std::string_view table) const;

 private:
  std::map<std::string, Declared, std::less<>> tables_;
  struct Index {
    std::string table;
    std::string sql;
  };
  std::map<std::string, Index> indexes_;
};

}  // namespace talvo
