#pragma once

// Blobs by key on disk: the store behind a data cache. Two threads have it open, one to write and
// one to read, each with an LkDataCacheService of its own.
//
// The path is that of a folder, which belongs to the store; a path without folders lies in the
// standard caches folder. One that begins with ":memory:" or ":temp:" gives each thread a private
// store that goes with it.
//
// What is in a cache can be had again. So as soon as anything shows that the store is damaged, it
// is begun anew, and the console tells.
//
// Other errors are raised, but for `store`.

#include <optional>

#include "platform/HxSQLiteDatabase.h"

namespace talvo {

class LkDataCacheService {
 public:
  /// The path of a store's folder, which is made if it is missing.
  static std::string folderOf(std::string path);

  /// Threads can only share a store where there is room for another file beside it. Alone one can
  /// also read on a full disk, while no other has the store open.
  enum class Access : uint8_t { shared, alone };
  /// `share` is this thread's part of the memory that the store may use.
  LkDataCacheService(const std::string& path, double share, Access access = Access::shared);

  /// Null when nothing is stored under the key.
  Ref<DataBlob> fetch(std::string_view key);
  /// The next keys in ascending order, 500 at most: from the beginning, or behind the given one.
  Table enumerateKeys(std::optional<std::string_view> from);
  /// Stores blobs by key, all or none. What a key holds already, it keeps. Once this returns, they
  /// outlast a power failure. False when the disk refuses; the console tells why.
  bool store(const Table& blobs);
  /// False when there was nothing.
  bool remove(std::string_view key);
  /// Moves what was written lately to its place, and gives back the room that it took.
  void checkpoint();
  /// Gives the room of removed blobs back to the disk, in steps that need little room themselves;
  /// about a second long. The next call goes on.
  void vacuum();
  const std::string& path() const noexcept { return path_; }
  /// Closes the store. Whoever closes it last also deletes its files.
  void haltAndDelete(bool isLast);

 private:
  void prepare();
  int64_t numberOf(std::string_view pragma);
  bool copyWhatIsLeft();
  /// Does the work, and once more on an empty store if it was damaged.
  template <class F>
  auto mending(F work);

  std::string path_;
  std::string file_;
  std::optional<HxSQLiteDatabase> database_;
  std::optional<HxSQLiteStatement> fetch_;
};

}  // namespace talvo
