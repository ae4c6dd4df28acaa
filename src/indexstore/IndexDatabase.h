#pragma once

// The database of an index: it lies beside the documents, and everything in it can be made of them
// again. So one that is damaged, or of another version, is deleted and made anew; one that is
// locked, or on a disk that fails, is left alone and opened later.
//
// Index and store prove that they belong together by a value that both keep. Each time that the
// index is opened and has something to take in, they first agree on a new one. So when documents
// have come back from a backup, the values differ, and every table is emptied. A backup that was
// made since has the same value; its change counter gives it away (FileLineage.h).

#include "database/LkDatabase.h"
#include "docstore/StoreOpener.h"
#include "indexstore/HxIndexStoreSchema.h"
#include "indexstore/IndexSource.h"
#include "indexstore/Rows.h"

namespace talvo {

class IndexDatabase final : public Closeable {
 public:
  IndexDatabase(HxIndexStoreSchema schema, Ref<IndexSource> documents);

  /// Opens the database where that is still to be done, and makes sure that it belongs to the
  /// documents. Gives the names of the tables that were emptied.
  Promise<Table> readyP();

  struct Status {
    int64_t position;  // the first change counter that the table hasn't taken in
    std::optional<int64_t> filledThru;
  };
  /// Of each table. For a database that is ready.
  std::map<std::string, Status> statusOfTables();
  /// To be waited for before tables take in documents.
  Promise<void> agreedP();

  /// Calls the function with the open database. Raises what it raises, or an Error that says why
  /// the database can't be used. What turns out to be damaged is made anew by the next `readyP`.
  template <class F>
  auto use(F work) {
    try {
      return work(opener_.store());
    } catch (const HxSQLiteError& error) {
      if (error.isDamaged()) giveUp();
      throw;
    }
  }
  /// Whether it was found damaged since this was last asked.
  bool wasDamaged() noexcept { return std::exchange(wasDamaged_, false); }
  /// Runs one SELECT statement, with `tempIds` in the table TEMP_ids if there are any.
  Rows query(std::string_view sql, Args arguments, const std::optional<Table>& tempIds);

  const HxIndexStoreSchema& schema() const noexcept { return schema_; }
  /// ":memory:", ":temp:" or the file's path.
  const std::string& path() const noexcept { return path_; }
  /// For the diagnostic log: what there was when this began, or what `readyP` found wrong. False
  /// until it has found anything.
  const Value& existingIndexStatus() const noexcept { return existingIndexStatus_; }
  /// Deletes the file and its companions.
  void deleteFiles() const;

  std::string_view className() const noexcept override { return "IndexDatabase"; }

 protected:
  void onClose() override { opener_.halt(); }

 private:
  Ref<LkDatabase> open();
  void giveUp();
  Promise<Table> matchP();
  void loadTempIds(LkDatabase& database, const Table& ids);

  const HxIndexStoreSchema schema_;
  const Ref<IndexSource> documents_;
  Log& log_;
  std::string path_;
  std::string found_;  // what there was
  Value existingIndexStatus_ = false;
  bool isDamaged_;  // to be made anew
  bool wasDamaged_ = false;
  bool hasAgreed_ = false;
  Table tempIds_;  // those in the table
  StoreOpener<LkDatabase> opener_;
};

}  // namespace talvo
