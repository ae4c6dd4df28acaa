#pragma once

// The database of an index. It lies beside the documents, and all of its contents can be created
// from them again. So a database that is damaged, or of another version, is deleted and created
// anew. One that is locked, or on a disk that fails, is left alone and opened later.
//
// Index and documents prove that they belong together by a cross-check value that both keep. If the
// values differ, every table is emptied, and both get a new value. The same happens if the
// documents were replaced by an older backup, which has the same value: the index then includes
// changes that they don't have (FileLineage.h).

#include "database/LkDatabase.h"
#include "docstore/StoreOpener.h"
#include "indexstore/HxIndexStoreSchema.h"
#include "indexstore/IndexSource.h"
#include "indexstore/Rows.h"

namespace talvo {

class IndexDatabase final : public Closeable {
 public:
  IndexDatabase(HxIndexStoreSchema schema, Ref<IndexSource> documents);

  /// Opens the database if need be, and checks that it belongs to the documents. Returns the names
  /// of the tables that had to be emptied.
  Promise<Table> readyP();

  struct Status {
    // See TableIndexer.h.
    int64_t writtenUntil;
    std::optional<int64_t> bulkLoadUntil;
  };
  /// Returns the status of each table. Wait for `readyP` first.
  std::map<std::string, Status> statusOfTables();

  /// Calls the function with the open database. Raises the function's Error, or one that says why
  /// the database can't be used. If the database turns out to be damaged, the next `readyP` creates
  /// it anew.
  template <class F>
  auto use(F work) {
    try {
      return work(opener_.store());
    } catch (const HxSQLiteError& error) {
      if (error.isDamaged()) discardDamaged();
      throw;
    }
  }
  /// Returns whether the database was found to be damaged since the last call.
  bool wasDamaged() noexcept { return std::exchange(wasDamaged_, false); }
  /// Runs one SELECT statement. If `tempIds` is given, the table TEMP_ids has these ids.
  Rows query(std::string_view sql, Args arguments, const std::optional<Table>& tempIds);

  const HxIndexStoreSchema& schema() const noexcept { return schema_; }
  /// ":memory:", ":temp:" or the file's path.
  const std::string& path() const noexcept { return path_; }
  /// For the diagnostic log: the state in which the database was found, or the error of `readyP`.
  /// False until either is known.
  const Value& existingIndexStatus() const noexcept { return existingIndexStatus_; }
  /// Deletes the database file, and the files that SQLite keeps beside it.
  void deleteFiles() const;

  std::string_view className() const noexcept override { return "IndexDatabase"; }

 protected:
  void onClose() override { opener_.halt(); }

 private:
  Ref<LkDatabase> open();
  void discardDamaged();
  Promise<Table> matchP();
  void loadTempIds(LkDatabase& database, const Table& ids);

  const HxIndexStoreSchema schema_;
  const Ref<IndexSource> documents_;
  Log& log_;
  std::string path_;
  std::string found_;  // the state of the file when it was opened
  Value existingIndexStatus_ = false;
  bool isDamaged_;  // to be deleted and created anew
  bool wasDamaged_ = false;
  Table tempIds_;  // the contents of TEMP_ids
  StoreOpener<LkDatabase> opener_;
};

}  // namespace talvo
