/*
 * Checks the declarations of an index, completes their SQL, and keeps the database file in line
 * with them. `addTable` and `addIndex` only collect definitions in memory.
 * `openOrCreateDatabaseAtPath` then makes what is missing in the file, and
 * `resetTablesIfNecessary`, which needs the tables to exist, compares the stored hashes with the
 * declared ones and empties what doesn't match. During a bulk load, a record in `localState` ties
 * `dropSqlIndexes`, `makeSqlIndex` and the next opening together: while it exists, opening leaves
 * out the table's SQL indexes.
 */
#include "indexstore/HxIndexStoreSchema.h"

#include <algorithm>
#include <cmath>

#include "core/Format.h"
#include "database/HxSQLiteUtils.h"
#include "database/LkDatabase.h"
#include "util/LkData.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr const char* kVersion = "1.0";
// Never change this text: the databases of earlier releases have the same.
constexpr const char* kIndexStatus =
    "CREATE TABLE indexStatus("
    "\n\t\t\t\t\tindexTableName UNIQUE,"
    "\n\t\t\t\t\tneedsUpdateFrom,"
    "\n\t\t\t\t\tsqlSchemaHash,"
    "\n\t\t\t\t\tmapFunctionHash)";
/// The prefix of names in `localState` that record a table in a bulk load. The table's name
/// follows.
constexpr std::string_view kBulkLoadUntil = "filledThru ";

[[noreturn]] void fail(const std::string& fault) {
  throw Error("HxIndexStoreSchema:addTable: " + fault);
}

/// Returns the statement that creates the table with all its columns.
std::string fullSqlOf(const IndexTable& table) {
  // "CREATE TABLE tags( tag )" becomes "CREATE TABLE tags( docId, validRev, tag )". The name
  // "tags" with the field "tag" gives the same columns but has a space before the parenthesis. As
  // the text is hashed, changing between the two forms, or changing this format, empties the
  // table.
  constexpr std::string_view kOurs = "docId, validRev,";
  if (!table.fields.empty())
    return formatText("CREATE TABLE %s ( %s %s )", table.tableName, kOurs,
                      LkStringUtils::join(table.fields, ", "));
  size_t begin = table.sql.find('(');
  if (begin == std::string::npos || table.sql.find(')', begin) == std::string::npos)
    fail("args.sql must list the table's columns");
  return table.sql.substr(0, begin) + "( " + std::string(kOurs) + table.sql.substr(begin + 1);
}

bool isCreateTableStatement(const std::string& sql) {
  constexpr std::string_view kBlanks = " \t\n\v\f\r";
  std::string_view rest = sql;
  for (std::string_view word : {"create", "table"}) {
    // Without a further word, the search returns npos, and `min` limits the step to what is left.
    rest.remove_prefix(std::min(rest.find_first_not_of(kBlanks), rest.size()));
    if (LkStringUtils::lower(rest.substr(0, word.size())) != word) return false;
    rest.remove_prefix(word.size());
    // A blank has to follow each word. "CREATE TEMPORARY TABLE" fails at the second word, and
    // "CREATE TABLEfoo" here.
    if (rest.find_first_of(kBlanks) != 0) return false;
  }
  return true;
}

// Counts commas in the full statement. "( docId, validRev, aspectRatio, displayDate )" has three
// commas and so four columns; without the two in front, that leaves 3 - 1 = 2.
size_t columnsOf(const IndexTable& table, std::string_view fullSql) {
  if (!table.fields.empty()) return table.fields.size();
  auto begin = fullSql.begin() + static_cast<std::ptrdiff_t>(fullSql.find('('));
  auto end = fullSql.begin() + static_cast<std::ptrdiff_t>(fullSql.rfind(')'));
  return static_cast<size_t>(std::count(begin, end, ',')) - 1;
}

// Positions leave out `docId` and `validRev`: with the fields "width" and "rating", a nice to have
// "rating" gives 1. The names are looked up in `fields`, so a table declared by SQL can't have
// any.
std::set<size_t> positionsOf(const IndexTable& table) {
  if (!table.niceToHave.empty() && table.fields.empty())
    throw Error("niceToHave fields must be declared via fields and tableName");
  std::set<size_t> positions;
  for (const std::string& name : table.niceToHave) {
    auto found = std::ranges::find(table.fields, name);
    if (found == table.fields.end()) fail(name + " is nice to have, but no field");
    positions.insert(static_cast<size_t>(found - table.fields.begin()));
  }
  return positions;
}

}  // namespace

// Each row adds the values of `document_` and then exactly `columns_` values, whatever the length
// of `row`. The flat list can therefore be split into rows by count alone.
void Emit::addRow(Args row) {
  values_.insert(values_.end(), document_.begin(), document_.end());
  for (size_t column = 0; column < columns_; column++) {
    const Value& value = row[column];
    bool isStored =
        value.isText() || value.isBoolean() || (value.isNumber() && std::isfinite(value.number()));
    // SQLite has no booleans.
    values_.push_back(!isStored           ? Value()
                      : value.isBoolean() ? Value(value.boolean() ? 1 : 0)
                                          : value);
  }
}

// All checks come before the first change, so a refused table leaves the schema as it was. If both
// `sql` and `fields` are given, `fields` and `tableName` decide.
void HxIndexStoreSchema::addTable(IndexTable table) {
  if (table.sql.empty() && (table.fields.empty() || table.tableName.empty()))
    fail(
        "args.sql must be a string or ( args.fields must be an array and args.tableName must be a "
        "string )");
  if (table.fields.empty() && !isCreateTableStatement(table.sql))
    fail("args.sql must be a CREATE TABLE statement");
  if (!table.map) fail("args.map must be a function");
  std::string sql = fullSqlOf(table);
  std::string name = table.fields.empty()
                         ? std::string(HxSQLiteUtils::tableNameFromCreateTableStatement(sql))
                         : table.tableName;
  if (name.empty()) fail("could not find table name in SQL " + sql);
  std::set<size_t> niceToHave = positionsOf(table);
  // SQLite ignores case in table names, so names are compared in lower case.
  std::string lowerName = LkStringUtils::lower(name);
  if (lowerName.starts_with("hxindexstore_") || lowerName == "indexstatus" ||
      lowerName == "localstate" || lowerName == "temp_invalidateddocids")
    fail("illegal table name: " + name);
  for (auto& [other, declared] : tables_)
    if (LkStringUtils::lower(other) == lowerName)
      fail("table named \"" + name + "\" already exists");

  addIndex(formatText("CREATE INDEX %s_docId ON %s( docId )", name, name));
  // Leave the spelling of this name: databases contain it, and `makeSqlIndex` looks for SQL
  // indexes by name.
  addIndex(formatText("CREATE INDEX %s_validRef ON %s( validRev )", name, name));
  // The hashes decide whether a table keeps its rows. Changing the fixed text after `mapVersion`
  // would change every table's hash and so empty them all.
  tables_[name] = {.sql = sql,
                   .columns = columnsOf(table, sql),
                   .niceToHave = std::move(niceToHave),
                   .map = std::move(table.map),
                   .sqlSchemaHash = LkData::digest(sql, "MD5"),
                   .mapFunctionHash = LkData::digest(table.mapVersion + "+2012-06-25", "MD5")};
}

// The temporary schema only serves to get the name out of the statement. The table's name is later
// compared exactly, so the statement has to spell it as `addTable` got it.
void HxIndexStoreSchema::addIndex(std::string sql) {
  std::string name = LkDatabaseSchema().addIndex(sql);
  indexes_[name] = {std::string(HxSQLiteUtils::tableNameFromCreateTableStatement(sql)), sql};
}

// Works in three steps. The index's own tables come first, because the next steps use
// `indexStatus` and `localState`; then the declared tables; then their SQL indexes.
Ref<LkDatabase> HxIndexStoreSchema::openOrCreateDatabaseAtPath(std::string_view path) const {
  LkDatabaseSchema own(kVersion);
  own.useWAL().useAlone().useAsCache();
  own.addTable(kIndexStatus).onConflict("replace");
  own.addTable("CREATE TEMPORARY TABLE TEMP_invalidatedDocIds( docId )");
  own.addTable("CREATE TABLE localState( name UNIQUE NOT NULL, value )");
  own.addTable("CREATE TEMPORARY TABLE TEMP_ids( docId )");
  auto database = make<LkDatabase>(path, own);

  LkDatabaseSchema tables(kVersion);
  for (auto& [name, table] : tables_) tables.addTable(table.sql).onConflict("replace");
  // A new table has no status. Delete the status of an earlier table of the same name.
  for (const std::string& name : database->apply(tables))
    database->exec("DELETE FROM indexStatus WHERE indexTableName == ?", name);

  LkDatabaseSchema indexes(kVersion);
  auto loading = bulkLoadUntil(*database);
  // If a bulk load was interrupted, its table stays without SQL indexes, so that the rest of the
  // load is fast too.
  for (auto& [name, index] : indexes_)
    if (!loading.contains(index.table)) indexes.addIndex(index.sql);
  database->apply(indexes);
  return database;
}

std::vector<std::string> HxIndexStoreSchema::resetTablesIfNecessary(LkDatabase& database,
                                                                    bool forceRefresh) const {
  std::map<std::string, std::pair<Value, Value>, std::less<>> stored;
  Table rows = database.gatherArrayOfArray(
      "SELECT indexTableName, sqlSchemaHash, mapFunctionHash FROM indexStatus");
  for (const Value& row : rows.items())
    stored[row.table()[1].toText()] = {row.table()[2], row.table()[3]};

  std::vector<std::string> reset;
  // Status and rows change in one transaction. Otherwise an interruption could leave old rows
  // under the new hashes, and they would pass as current.
  database.withTransactionDo([&] {
    // A table of an earlier definition has to be emptied too, if it is ever declared again.
    if (forceRefresh) database.exec("DELETE FROM indexStatus");
    for (auto& [name, table] : tables_) {
      auto found = stored.find(name);
      // A table without a status counts as changed. This is how a newly created one gets here.
      bool isCurrent = found != stored.end() && found->second.first == table.sqlSchemaHash &&
                       found->second.second == table.mapFunctionHash;
      if (isCurrent && !forceRefresh) continue;
      database.exec("INSERT OR REPLACE INTO indexStatus VALUES( ?, ?, ?, ? )", name, 1,
                    table.sqlSchemaHash, table.mapFunctionHash);
      database.execOnce("DELETE FROM " + name);
      // Each call creates one missing SQL index. The last call finds none missing, removes the
      // record of a bulk load and returns false, which ends the loop.
      while (makeSqlIndex(database, name)) {
      }
      reset.push_back(name);
    }
  });
  return reset;
}

void HxIndexStoreSchema::dropSqlIndexes(LkDatabase& database, std::string_view table,
                                        int64_t until) const {
  // Dropping and recording belong together: without the record, the next opening would create the
  // SQL indexes again in the middle of the load. For `tags` and 5000, the record is "filledThru
  // tags" with the value 5000.
  database.withTransactionDo([&] {
    for (auto& [name, index] : indexes_)
      if (index.table == table) database.execOnce("DROP INDEX IF EXISTS " + name);
    database.exec("INSERT OR REPLACE INTO localState VALUES( ?, ? )",
                  std::string(kBulkLoadUntil) + std::string(table), until);
  });
}

std::map<std::string, int64_t> HxIndexStoreSchema::bulkLoadUntil(LkDatabase& database) const {
  std::map<std::string, int64_t> result;
  Table rows = database.gatherArrayOfArray("SELECT name, value FROM localState");
  for (const Value& row : rows.items()) {
    std::string name = row.table()[1].toText();
    // `localState` has other entries too; only those with the prefix are bulk loads.
    if (name.starts_with(kBulkLoadUntil))
      result[name.substr(kBulkLoadUntil.size())] = static_cast<int64_t>(row.table()[2].number());
  }
  return result;
}

// Does one SQL index per call, so that a caller can do other work in between. The record goes only
// when all exist, so an interrupted series can be continued.
bool HxIndexStoreSchema::makeSqlIndex(LkDatabase& database, std::string_view table) const {
  for (auto& [name, index] : indexes_) {
    if (index.table != table) continue;
    if (database.exec("SELECT 1 FROM sqlite_master WHERE type == 'index' AND name == ?", name))
      continue;
    database.execOnce(index.sql);
    return true;
  }
  database.exec("DELETE FROM localState WHERE name == ?",
                std::string(kBulkLoadUntil) + std::string(table));
  return false;
}

}  // namespace talvo
