#pragma once

// A cache of blobs on disk, by key, such as the renditions of a catalog's photos by the MD5 of
// their bytes. Two worker threads access the disk: one writes, the other reads.
//
//   auto previews = make<LkDataCache>(folder);
//   auto preview = previews->getB(md5, LkDataCache::Priority::high);
//   previews->putP(md5, rendition);
//
// Blobs that are in use on this thread, or that were written recently, are returned from memory.
// Caches with the same path share their workers. A key keeps its first blob until it is removed;
// storing another one has no effect.

#include "core/HxTimer.h"
#include "core/PlainValues.h"
#include "core/WeakRegistry.h"
#include "runtime/workers/HxRateLimiters.h"
#include "runtime/workers/HxWorkerThread.h"
#include "util/LkBucketBrigade.h"

namespace talvo {

class LkDataCache final : public Closeable {
 public:
  /// Registers the init module of the cache's workers.
  static void addWorkersTo(ModuleRegistry& registry);

  /// `path` is a folder; see LkDataCacheService. Without a path, opens the app's default cache.
  explicit LkDataCache(const std::string& path = {});
  std::string_view className() const noexcept override { return "LkDataCache"; }

  /// Reads of high priority go first.
  enum class Priority : uint8_t { low, high };

  using Blob = Ref<DataBlob>;

  /// Resolves with the blob, or with std::nullopt if the cache doesn't have the key.
  Promise<std::optional<Blob>> getP(const std::string& key, Priority priority = Priority::low);
  /// Returns a behaviour that holds the blob. While there is none, it holds an absent value, and
  /// either "reading" or "cache miss". It changes when the blob is written through this cache. All
  /// behaviours of a key share one read. After an error, the next call reads again.
  Behavior<std::optional<Blob>, std::optional<std::string>> getB(const std::string& key,
                                                                 Priority priority = Priority::low);

  // These are carried out even if nobody keeps the promise.

  /// Stores a blob. Resolves with it when it is on disk.
  Running<Blob> putP(const std::string& key, const Blob& data);
  /// Stores several blobs by key, all or none. This is faster than storing one after another.
  Running<void> putAllP(const Table& blobs);
  /// Removes a blob from the disk. Fails if the disk doesn't have the key. `getP` and `getB` still
  /// return the blob as long as it is in memory.
  Running<void> removeP(const std::string& key);

  /// Returns the next keys as a list: the first ones, or those that follow `from`. The list is
  /// empty if there are no more.
  Promise<Table> enumerateKeysP(const std::optional<std::string>& from = {});
  /// Frees the disk space of removed blobs, as much as it can in about a second.
  Promise<void> vacuum();
  Promise<std::string> pathP();
  /// Reserves this cache for its current users. Whoever opens a cache at the same path from now on
  /// gets a new one, which starts when all current ones have closed.
  void retire() { writer_->retire(); }
  /// Retires the cache, and deletes everything in it.
  Promise<void> haltAndDeleteP();

 protected:
  void onClose() override;

 private:
  template <class R>
  AnswerAs<R> askWriterP(Asked<R> message);
  Promise<std::optional<Blob>> readP(const std::string& key, Priority priority);
  Blob remember(const std::string& key, const Blob& data);

  const Ref<HxWorkerThread> writer_;
  const Ref<HxWorkerThread> reader_;
  bool isBeingDeleted_ = false;
  Promise<std::string> path_;
  const HxRateLimiters::Pair reads_;
  WeakRegistry<std::string, DataBlob> blobs_;
  LkBucketBrigade written_{2};
  HxTimer::Alarm forgetting_;  // frees recently written blobs
  WeakRegistry<std::string, VariableNode> watched_;
};

}  // namespace talvo
