/*
 * Compares the tables and indexes that a program declares with those stored in an SQLite database,
 * and makes up the difference in one transaction. Declarations are kept in maps by name. `applyTo`
 * gets a list of SQL statements from `changesFor` and begins a transaction only if something is
 * missing or different. Definitions are compared word by word, because SQLite doesn't store a text
 * exactly as it was given. A stored version is checked before any definition, so an unsuitable
 * database raises an Error while its tables are still untouched.
 */
#include "database/LkDatabaseSchema.h"

#include <algorithm>
#include <set>
#include <vector>

#include "database/HxSQLiteUtils.h"
#include "platform/HxSQLiteDatabase.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr std::string_view kVersionTable =
    "CREATE TABLE schemaVersion( currentVersion, backwardCompatibleToVersion )";

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
bool isSameWord(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lower, lower);
}

/// Splits an SQL text into words, quoted texts, and single other characters.
std::vector<std::string_view> wordsOf(std::string_view sql) {
  // These are views into `sql`, so that text must outlive them. "notes(id);" gives notes, (, id
  // and ), without the semicolon.
  std::vector<std::string_view> words;
  while (true) {
    sql.remove_prefix(std::min(sql.find_first_not_of(" \t\n\v\f\r;"), sql.size()));
    if (sql.empty()) return words;
    size_t length = 1;
    if (LkStringUtils::isWordCharacter(sql[0])) {
      const auto end = std::ranges::find_if_not(sql, LkStringUtils::isWordCharacter);
      length = static_cast<size_t>(end - sql.begin());
    } else if (sql[0] == '\'' || sql[0] == '"') {
      // The closing quote belongs to the word. If there is none, `find` gives npos and the word
      // takes all that is left, so the loop still ends.
      length = std::min(sql.find(sql[0], 1), sql.size() - 1) + 1;
    }
    words.push_back(sql.substr(0, length));
    sql.remove_prefix(length);
  }
}

/// Returns whether two definitions mean the same. Their bytes may differ, since SQLite rewrites the
/// first words of a definition when it stores it.
bool isSameDefinition(std::string_view declared, std::string_view stored) {
  auto meaning = [](std::string_view sql) {
    constexpr std::string_view kOptional[] = {"if", "not", "exists"};
    std::vector<std::string_view> words = wordsOf(sql);
    auto found = std::ranges::search(words, kOptional, isSameWord);
    words.erase(found.begin(), found.end());
    return words;
  };
  return std::ranges::equal(meaning(declared), meaning(stored), isSameWord);
}

// Looks at the second word alone, as in CREATE TEMP TABLE. Such a table lives no longer than its
// connection and isn't listed in sqlite_master, so it is handled apart from the others.
bool isTemporary(std::string_view sql) {
  std::vector<std::string_view> words = wordsOf(sql);
  return words.size() > 1 && (isSameWord(words[1], "TEMPORARY") || isSameWord(words[1], "TEMP"));
}

}  // namespace

/// The changes that make a database match its schema.
struct LkDatabaseSchema::Changes {
  std::vector<std::string> statements;
  // Replaced tables count as new too, since they begin empty.
  std::vector<std::string> newTables;
  bool writesVersion = true;
};

LkDatabaseSchema::LkDatabaseSchema(std::string currentVersion,
                                   std::string backwardCompatibleToVersion)
    : currentVersion_(std::move(currentVersion)),
      backwardCompatibleToVersion_(std::move(backwardCompatibleToVersion)) {
  // Declared like any other table, so `changesFor` creates it where it is missing. It has no
  // "replace" policy: another table of that name raises an Error.
  addTable(std::string(kVersionTable));
}

LkDatabaseSchema::TableEntry& LkDatabaseSchema::addTable(std::string sql) {
  std::string name(HxSQLiteUtils::tableNameFromCreateTableStatement(sql));
  if (name.empty()) throw Error("LkDatabaseSchema:addTable: could not find table name in " + sql);
  // The empty entry also clears the policy of an earlier declaration. The returned reference stays
  // valid while more tables are added, since a std::map doesn't move its entries.
  TableEntry& table = tables_[name] = {};
  table.sql_ = std::move(sql);
  return table;
}

std::string LkDatabaseSchema::addIndex(std::string sql) {
  std::vector<std::string_view> words = wordsOf(sql);
  auto on = std::ranges::find_if(words, [](auto word) { return isSameWord(word, "ON"); });
  if (on == words.begin() || on == words.end())
    throw Error("LkDatabaseSchema:addIndex: could not find index name in " + sql);
  // Copied before `sql` is moved away, because the words point into it.
  std::string name(on[-1]);
  indexes_[name] = std::move(sql);
  return name;
}

std::vector<std::string> LkDatabaseSchema::applyTo(HxSQLiteDatabase& database) const {
  if (useAlone_) database.useAlone();
  if (isCache_) database.exec("PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536");
  std::vector<std::string> newTables;
  auto isNeeded = [](const Changes& changes) {
    return changes.writesVersion || !changes.statements.empty();
  };
  // A database that matches its schema isn't written to, so that it opens on a full disk too. One
  // that doesn't match is checked again inside the transaction, when nobody else can change it.
  if (isNeeded(changesFor(database))) {
    // IMMEDIATE takes the write lock at once, before the second check reads anything. If a
    // statement throws, the transaction stays open until the connection is closed, so a caller
    // mustn't go on using it.
    database.exec("BEGIN IMMEDIATE");
    Changes changes = changesFor(database);
    for (const std::string& statement : changes.statements) database.exec(statement);
    // Comes last, as one of the statements may have created schemaVersion.
    if (changes.writesVersion)
      database.prepare("INSERT INTO schemaVersion VALUES( ?, ? )")
          .run(currentVersion_, backwardCompatibleToVersion_);
    database.exec("COMMIT");
    newTables = std::move(changes.newTables);
  }
  for (auto& [name, table] : tables_)
    if (isTemporary(table.sql_)) database.exec(table.sql_);
  // SQLite can't switch to WAL inside a transaction, so this waits for the COMMIT.
  if (useWAL_) database.exec("PRAGMA journal_mode = WAL");
  return newTables;
}

LkDatabaseSchema::Changes LkDatabaseSchema::changesFor(HxSQLiteDatabase& database) const {
  struct Stored {
    std::string table;
    std::string sql;
  };
  std::map<std::string, Stored> storedTables;
  std::map<std::string, Stored> storedIndexes;
  auto read = database.prepare("SELECT type, name, tbl_name, sql FROM sqlite_master");
  while (read.step()) {
    auto& kind = read.text(0) == "table" ? storedTables : storedIndexes;
    kind[std::string(read.text(1))] = {std::string(read.text(2)), std::string(read.text(3))};
  }

  Changes changes;
  // Without the table, `writesVersion` stays true. An empty table counts as no version either.
  if (storedTables.contains("schemaVersion")) changes.writesVersion = !checkVersion(database);
  std::set<std::string> dropped;
  for (auto& [name, table] : tables_) {
    if (isTemporary(table.sql_)) continue;
    if (auto stored = storedTables.find(name); stored != storedTables.end()) {
      if (isSameDefinition(table.sql_, stored->second.sql)) continue;
      if (!table.isReplaced_)
        throw Error("LkDatabase: conflicting definition for table " + name + "\n\n" +
                    stored->second.sql);
      changes.statements.push_back("DROP TABLE " + name);
      dropped.insert(name);
    }
    changes.statements.push_back(table.sql_);
    changes.newTables.push_back(name);
  }
  for (auto& [name, sql] : indexes_) {
    auto stored = storedIndexes.find(name);
    // DROP TABLE takes the table's indexes with it. An index on a replaced table is therefore
    // created again even if its own definition is the same, and a DROP INDEX for it would fail.
    if (stored != storedIndexes.end() && !dropped.contains(stored->second.table)) {
      if (isSameDefinition(sql, stored->second.sql)) continue;
      changes.statements.push_back("DROP INDEX " + name);
    }
    changes.statements.push_back(sql);
  }
  return changes;
}

bool LkDatabaseSchema::checkVersion(HxSQLiteDatabase& database) const {
  Table rows =
      database.prepare("SELECT currentVersion, backwardCompatibleToVersion FROM schemaVersion")
          .gatherArrayOfArray();
  if (rows.empty()) return false;
  if (rows.length() > 1) throw Error("LkDatabase: multiple schema version rows");
  Value current = rows[1].table()[1];
  Value backward = rows[1].table()[2];
  // With `currentVersion_` "1.0", a stored ( '2.0', '1.0' ) passes both checks, ( '2.0', '2.0' )
  // is too new and ( '0.9', '0.9' ) too old. As texts, "10.0" comes before "9.0".
  if (!backward.isText() || currentVersion_ < backward.text())
    throw Error("LkDatabase: database format is newer than current software");
  if (!current.isText() || current.text() < currentVersion_)
    throw Error("LkDatabase: database version is older than current, no upgrade path");
  return true;
}

}  // namespace talvo
