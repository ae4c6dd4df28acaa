#pragma once

// Implements the two worker threads of a data cache. Each of them creates one of these objects when
// it starts. It answers each message with the function of the same name; an Error is sent to the
// client.
//
// Five seconds after the last write, or a little later, the writer merges the store's write-ahead
// log into its main file. If the store can't be opened, for example because the disk is full, each
// request tries again.

#include <optional>

#include "runtime/cache/LkDataCacheService.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class LkDataCacheImp final : public Closeable {
 public:
  /// `argument` is "read:" or "write:", followed by the store's path.
  explicit LkDataCacheImp(std::string_view argument);
  std::string_view className() const noexcept override { return "LkDataCacheImp"; }

  /// Returns null if the store doesn't have the key.
  Ref<DataBlob> fetchCachedData(std::string_view key);
  Table enumerateKeys(std::optional<std::string_view> from);
  /// Stores a blob, and returns it.
  Ref<DataBlob> storeCachedData(std::string_view key, Ref<DataBlob> data);
  /// Stores several blobs by key, all or none.
  void storeAll(const Table& blobs);
  void removeData(std::string_view key);
  void commitCachedData();
  void vacuum();
  /// Returns the store's folder, or std::nullopt once the store has closed.
  std::optional<std::string> path();
  /// Closes the store. Called on the writer first, with false. Then called on the reader, with
  /// true, which also deletes the files.
  void haltAndDelete(bool isLast);

 private:
  enum class Checkpoint : uint8_t { idle, running, dirty };

  void onClose() override {
    isClosed_ = true;
    store_ = std::nullopt;
  }
  double share() const noexcept { return isReader_ ? 0.75 : 0.25; }
  /// Returns the store, and opens it if necessary.
  LkDataCacheService& store();
  void scheduleCheckpoint();
  void waitForPause();

  const bool isReader_;
  std::string path_;
  bool isClosed_ = false;
  std::optional<LkDataCacheService> store_;
  Checkpoint checkpoint_ = Checkpoint::idle;
};

/// The requests that the workers answer, with the functions of the same names.
namespace LkDataCacheMessages {

using Text = std::string_view;
inline constexpr Ask<std::optional<Ref<DataBlob>>(Text key)> fetchCachedData{"fetchCachedData"};
inline constexpr Ask<Table(std::optional<Text> from)> enumerateKeys{"enumerateKeys"};
inline constexpr Ask<Ref<DataBlob>(Text key, Ref<DataBlob> data)> storeCachedData{
    "storeCachedData"};
inline constexpr Ask<void(Table blobs)> storeAll{"storeAll"};
inline constexpr Ask<void(Text key)> removeData{"removeData"};
inline constexpr Ask<void()> commitCachedData{"commitCachedData"};
inline constexpr Ask<void()> vacuum{"vacuum"};
inline constexpr Ask<std::string()> path{"path"};
inline constexpr Ask<void(bool isLast)> haltAndDelete{"haltAndDelete"};

}  // namespace LkDataCacheMessages

}  // namespace talvo
