#pragma once

// The language of index definitions. An index is a set of SQLite tables made of the documents of
// one store; its definition says which tables there are, and how a document becomes rows of each:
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
// In front of its own columns each table has `docId`, the document's id, and `validRev`, the change
// counter of the document that the row was made of. Both have an index.
//
// A map sees a document of any type, deleted ones too, as either kind of store gives it: its id is
// under `_id` or `_docId`. What it emits depends on nothing else, since it is called again only
// when the document changes. Whoever changes a map changes its `mapVersion`: the table is then
// emptied and filled anew, as it is when its columns change.
//
// HxIndexStoreImp.h says how a definition gets its worker. Mistakes in a definition are thrown.

#include <functional>
#include <map>
#include <set>

#include "core/Call.h"
#include "core/Ref.h"

namespace talvo {

class LkDatabase;

/// Takes a document's rows, each with the values of the table's own columns in their order. Values
/// that are missing are NULL, and so is what a column can't hold: a table, or a number that isn't
/// finite. Values past the last column are dropped.
class Emit {
 public:
  explicit Emit(size_t columns) : columns_(columns) {}

  template <class... T>
  void operator()(const T&... values) {
    Value row[] = {Value(values)..., Value()};
    addRow({row, sizeof...(T)});
  }
  void operator()(Args row) { addRow(row); }

  /// All rows so far, one behind the other, as they are stored.
  const std::vector<Value>& values() const noexcept { return values_; }

 private:
  friend class TableIndexer;
  void addRow(Args row);

  size_t columns_;
  Values document_;  // what every row begins with
  std::vector<Value> values_;
};

/// A table of an index: given as SQL, or by its name and fields.
struct IndexTable {
  /// "CREATE TABLE keywords( keyword )". Columns are separated by the only commas in it.
  std::string sql = {};
  std::string tableName = {};
  std::vector<std::string> fields = {};
  /// Those of the fields that change often and matter to nobody: when a document's only row differs
  /// in nothing else, live queries aren't answered again.
  std::vector<std::string> niceToHave = {};
  std::string mapVersion = {};
  std::function<void(const Table& document, Emit& emit)> map = {};
};

class HxIndexStoreSchema {
 public:
  void addTable(IndexTable table);
  /// A further index, as a CREATE INDEX statement. It takes the place of an earlier one of its
  /// name.
  void addIndex(std::string sql);

  /// A declared table.
  struct Declared {
    std::string sql;              // with all columns
    size_t columns;               // of its own
    std::set<size_t> niceToHave;  // positions among them, from 0
    std::function<void(const Table&, Emit&)> map;
    std::string sqlSchemaHash;
    std::string mapFunctionHash;
  };
  const std::map<std::string, Declared, std::less<>>& tables() const noexcept { return tables_; }

  // The index database. Beside the declared tables it has `indexStatus`, which tells of each table
  // the first change counter that it hasn't taken in (`needsUpdateFrom`); `localState`, with values
  // by name; and the temporary table TEMP_ids.

  /// Opens the database and makes what is missing. Tables of another definition are made anew.
  /// Raises the errors of LkDatabase.
  Ref<LkDatabase> openOrCreateDatabaseAtPath(std::string_view path) const;
  /// Empties the tables that are new or whose definition has changed, or all of them, to be filled
  /// from the first document on. Gives their names.
  std::vector<std::string> resetTablesIfNecessary(LkDatabase& database,
                                                  bool forceRefresh = false) const;

  // An empty table is filled fastest while it has no indexes. The database remembers that it lacks
  // them, and up to which change counter it is to be filled so.

  void dropIndexes(LkDatabase& database, std::string_view table, int64_t thru) const;
  /// The tables without indexes.
  std::map<std::string, int64_t> filledThru(LkDatabase& database) const;
  /// Makes one of the table's indexes; false once it has all.
  bool makeIndex(LkDatabase& database, std::string_view table) const;

 private:
  std::map<std::string, Declared, std::less<>> tables_;
  struct Index {
    std::string table;
    std::string sql;
  };
  std::map<std::string, Index> indexes_;
};

}  // namespace talvo
