#pragma once

// What the two worker threads of a data cache do. Each has one of these, made when the worker
// starts, and answers a message by the function of its name; an Error becomes the error answer.
//
// The writer puts its store in order once writes have paused for five seconds. A store that can't
// be opened, such as on a full disk, is tried again with each request.

#include <functional>
#include <optional>

#include "runtime/cache/LkDataCacheService.h"
#include "runtime/workers/Ask.h"

namespace talvo {

class LkDataCacheImp final : public Closeable {
 public:
  /// Runs the work once, so many seconds later, on this thread.
  using AfterDelay = std::function<void(double seconds, std::function<void()> work)>;

  /// The argument of the worker is "read:" or "write:" and the store's path.
  LkDataCacheImp(std::string_view argument, AfterDelay afterDelayDo);
  std::string_view className() const noexcept override { return "LkDataCacheImp"; }

  /// Null when there is none.
  Ref<DataBlob> fetchCachedData(std::string_view key);
  Table enumerateKeys(std::optional<std::string_view> from);
  /// Gives the blob back.
  Ref<DataBlob> storeCachedData(std::string_view key, Ref<DataBlob> data);
  /// Several by their keys, all or none.
  void storeAll(const Table& blobs);
  void removeData(std::string_view key);
  void commitCachedData();
  void vacuum();
  /// Nothing once the store has been closed.
  std::optional<std::string> path();
  /// The writer gets false first, then the reader true.
  void haltAndDelete(bool isLast);

 private:
  enum class Checkpoint : uint8_t { idle, running, dirty };

  void onClose() override {
    isClosed_ = true;
    store_ = std::nullopt;
  }
  double share() const noexcept { return isReader_ ? 0.75 : 0.25; }
  /// Opens it if need be.
  LkDataCacheService& store();
  void noteWrite();
  void waitForPause();

  AfterDelay afterDelayDo_;
  const bool isReader_;
  std::string path_;
  bool isClosed_ = false;
  std::optional<LkDataCacheService> store_;
  Checkpoint checkpoint_ = Checkpoint::idle;
};

/// What the workers can be asked; the functions of these names answer.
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
