#pragma once

// The tables and indexes that a database must have. `LkDatabase` creates those that are missing
// when it opens a database. Tables and indexes that the schema doesn't declare are left alone.
//
//   LkDatabaseSchema schema("1.0");
//   schema.useWAL().addTable("CREATE TABLE notes( id, body )").onConflict("replace");
//   schema.addIndex("CREATE INDEX notes_id ON notes( id )");

#include <map>
#include <string>
#include <vector>

#include "core/LkOptions.h"

namespace talvo {

class HxSQLiteDatabase;

class LkDatabaseSchema {
 public:
  /// `currentVersion` is the version of the format that this software writes.
  /// `backwardCompatibleToVersion` is the oldest version of the software that can read this format.
  /// Versions are compared as texts.
  LkDatabaseSchema(std::string currentVersion, std::string backwardCompatibleToVersion);
  explicit LkDatabaseSchema(const std::string& currentVersion = "0")
      : LkDatabaseSchema(currentVersion, currentVersion) {}

  std::pair<std::string, std::string> currentAndBackwardCompatibleVersions() const {
    return {currentVersion_, backwardCompatibleToVersion_};
  }
  /// Writes go through a write-ahead log, except in an in-memory database.
  LkDatabaseSchema& useWAL() {
    useWAL_ = true;
    return *this;
  }
  /// Locks the database while it is open, so that no other connection or process can use it.
  /// Opening fails if the database is in use. A database that is used alone also opens on a full
  /// disk.
  LkDatabaseSchema& useAlone() {
    useAlone_ = true;
    return *this;
  }

  /// Declares that everything in the database can be created anew if it is lost. Writing is then
  /// faster, because it waits less for the disk and has a larger cache. A power failure may lose
  /// the latest transactions, but never half of one.
  LkDatabaseSchema& useAsCache() {
    isCache_ = true;
    return *this;
  }

  class TableEntry {
   public:
    /// With "replace", `applyTo` replaces a stored table that has another definition by a new,
    /// empty one. Without this policy, `applyTo` raises an Error for such a table.
    TableEntry& onConflict(LkOptions<"replace"> policy) {
      isReplaced_ = policy.has("replace");
      return *this;
    }

   private:
    friend class LkDatabaseSchema;
    std::string sql_;
    bool isReplaced_ = false;
  };
  // A declaration replaces an earlier one of the same name. Both functions raise an Error if they
  // find no name in the SQL.

  /// Declares a table by its CREATE TABLE statement.
  TableEntry& addTable(std::string sql);
  /// Declares an index by its CREATE INDEX statement. Returns the index's name.
  std::string addIndex(std::string sql);

  /// Creates the missing tables and indexes, and replaces those that have another definition (for
  /// tables, see `onConflict`), in one transaction. Returns the names of the new tables. Raises an
  /// Error if that fails, or if the database's version is older than this schema's or too new for
  /// it. The database is then unchanged once the connection is closed.
  std::vector<std::string> applyTo(HxSQLiteDatabase& database) const;

 private:
  struct Changes;
  Changes changesFor(HxSQLiteDatabase& database) const;
  /// Returns whether the database has its version stored. Raises an Error for a version that this
  /// software can't use.
  bool checkVersion(HxSQLiteDatabase& database) const;

  std::map<std::string, TableEntry, std::less<>> tables_;
  std::map<std::string, std::string, std::less<>> indexes_;
  std::string currentVersion_;
  std::string backwardCompatibleToVersion_;
  bool useWAL_ = false;
  bool useAlone_ = false;
  bool isCache_ = false;
};

}  // namespace talvo
