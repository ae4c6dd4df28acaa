#pragma once

// The store behind a data cache: blobs by key, in an SQLite database. Two threads have it open, one
// for writing and one for reading, each with its own LkDataCacheService. The database is the file
// "blobs", with one table: blobs( key, bytes ). A picture's key is the MD5 of its bytes, in
// hexadecimal.
//
// The path is that of a folder, which belongs to the store. A path without "/" is a folder within
// the standard caches folder. If the path begins with ":memory:" or ":temp:", each thread has its
// own temporary store.
//
// The contents of a cache can be obtained again. So a store that turns out to be damaged is
// emptied, and the console gets a message.
//
// Other errors are raised, except by `store`.

#include <optional>

#include "platform/HxSQLiteDatabase.h"

namespace talvo {

class LkDataCacheService {
 public:
  /// Returns the path of a store's folder, and creates the folder if it is missing.
  static std::string folderOf(std::string path);

  /// With `shared`, several threads can have the store open, which needs disk space for another
  /// file. With `alone`, a thread can read even if the disk is full, as long as no other thread has
  /// the store open.
  enum class Access : uint8_t { shared, alone };
  /// `share` is the part of the store's cache memory that this thread may use, from 0 to 1.
  LkDataCacheService(const std::string& path, double share, Access access = Access::shared);

  /// Returns null if the store doesn't have the key.
  Ref<DataBlob> fetch(std::string_view key);
  /// Returns the next keys in ascending order, at most 500: the first ones, or those that follow
  /// `from`.
  Table enumerateKeys(std::optional<std::string_view> from);
  /// Stores blobs by key, all or none. A key that exists already keeps its blob. When this returns
  /// true, the blobs survive a power failure. Returns false if writing fails; the console says why.
  bool store(const Table& blobs);
  /// Removes a blob. Returns false if the store doesn't have the key.
  bool remove(std::string_view key);
  /// Merges the write-ahead log into the main file, and frees its disk space.
  void checkpoint();
  /// Frees the disk space of removed blobs, in small steps that hardly need any space themselves.
  /// Stops after about a second; the next call continues.
  void vacuum();
  const std::string& path() const noexcept { return path_; }
  /// Closes the store. Whoever closes it last passes true, which also deletes its files.
  void haltAndDelete(bool isLast);

 private:
  void prepare();
  int64_t numberOf(std::string_view pragma);
  bool tryFullVacuum();
  /// Calls `work`. If that finds the store damaged, empties the store and calls `work` again.
  template <class F>
  auto withRecovery(F work);

  std::string path_;
  std::string file_;
  std::optional<HxSQLiteDatabase> database_;
  std::optional<HxSQLiteStatement> fetch_;
};

}  // namespace talvo
