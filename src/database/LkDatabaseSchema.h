#pragma once

// The tables and indexes that a database must have. `LkDatabase` brings a database into line with
// its schema when it opens it; what the schema doesn't declare is left alone.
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
  /// `currentVersion` is that of the format this software writes; the other one that of the oldest
  /// software which can read it. They compare as texts.
  LkDatabaseSchema(std::string currentVersion, std::string backwardCompatibleToVersion);
  explicit LkDatabaseSchema(const std::string& currentVersion = "0")
      : LkDatabaseSchema(currentVersion, currentVersion) {}

  std::pair<std::string, std::string> currentAndBackwardCompatibleVersions() const {
    return {currentVersion_, backwardCompatibleToVersion_};
  }
  /// Writes go through a write-ahead log, except in memory.
  LkDatabaseSchema& useWAL() {
    useWAL_ = true;
    return *this;
  }
  /// Nobody else can use the database while it is open, also no other process; one that is in use
  /// doesn't open. In return it also opens on a disk that is full.
  LkDatabaseSchema& useAlone() {
    useAlone_ = true;
    return *this;
  }

  /// Whatever is in the database can be made anew. The latest transactions may be lost when the
  /// power fails, never half of one; that and a larger cache make writing faster.
  LkDatabaseSchema& useAsCache() {
    isCache_ = true;
    return *this;
  }

  class TableEntry {
   public:
    /// A stored table with another definition is dropped with all its rows; without this policy it
    /// is an error.
    TableEntry& onConflict(LkOptions<"replace"> policy) {
      isReplaced_ = policy.has("replace");
      return *this;
    }

   private:
    friend class LkDatabaseSchema;
    std::string sql_;
    bool isReplaced_ = false;
  };
  // A later table or index takes the place of an earlier one of its name. Both raise an Error for
  // SQL in which they find no name.
  TableEntry& addTable(std::string sql);
  /// Gives its name.
  std::string addIndex(std::string sql);

  /// Makes what is missing, in one transaction, and gives the names of the tables that are new:
  /// they were missing, or had another definition. After an Error, which also a database of another
  /// version raises, the database is as it was once the connection is closed.
  std::vector<std::string> applyTo(HxSQLiteDatabase& database) const;

 private:
  struct Changes;
  Changes changesFor(HxSQLiteDatabase& database) const;
  /// Whether the database knows its version. Raises an Error for one that can't be used.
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
