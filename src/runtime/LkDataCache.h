#pragma once

// New code uses this for bytes that can be had again, but shouldn't have to be after a restart.
//
// Blobs by key on disk, such as the renditions of a catalog's photos by the MD5 of their bytes. Two
// worker threads do the disk's work: one writes, the other reads.
//
//   auto previews = make<LkDataCache>(folder);
//   Behavior preview = previews->getB(md5, LkDataCache::Priority::high);
//   previews->putP(md5, rendition);
//
// A blob that somebody on this thread uses, or that was written lately, comes from memory. Caches
// of the same path share their workers. A key is written once: it keeps its first blob.

#include "core/HxTimer.h"
#include "core/PlainValues.h"
#include "core/WeakRegistry.h"
#include "runtime/HxRateLimiters.h"
#include "runtime/HxWorkerThread.h"
#include "util/LkBucketBrigade.h"

namespace talvo {

class LkDataCache final : public Closeable {
 public:
  /// The init module of the workers.
  static void addWorkersTo(ModuleRegistry& registry);

  /// The path is that of a folder; see LkDataCacheService.
  explicit LkDataCache(const std::string& path = {});
  std::string_view className() const noexcept override { return "LkDataCache"; }

  /// Reads of high priority go first.
  enum class Priority : uint8_t { low, high };

  /// The blob; absent when there is none.
  AnyPromise getP(const std::string& key, Priority priority = Priority::low);
  /// Holds the blob, or (absent, "reading") and (absent, "cache miss") as long as there is none. It
  /// follows what is written through this cache. All who watch a key share one read.
  AnyBehavior getB(const std::string& key, Priority priority = Priority::low);

  // What is asked for here happens also when nobody keeps the promise.

  /// The blob, once it is stored.
  AnyPromise putP(const std::string& key, const Ref<DataBlob>& data);
  /// Who uses the blob may go on, and until then it is still found.
  AnyPromise removeP(const std::string& key);

  /// The keys that come next, as a list: from the beginning, or behind the given one. The list is
  /// empty when there are no more.
  AnyPromise enumerateKeysP(const std::optional<std::string>& from = {});
  /// Gives the room of removed blobs back to the disk.
  AnyPromise vacuum();
  AnyPromise pathP();
  /// Deletes all that is stored, and closes the cache.
  AnyPromise haltAndDeleteP();

 private:
  void forgetBlobs();
  void forgetWrittenLater();
  AnyPromise askWriterP(const char* message, Values values = {});
  AnyPromise readP(const std::string& key, Priority priority);

  const Ref<HxWorkerThread> writer_;
  const Ref<HxWorkerThread> reader_;
  AnyPromise path_;
  const HxRateLimiters::Pair reads_;
  WeakRegistry<std::string, DataBlob> blobs_;
  LkBucketBrigade written_{2};
  HxTimer::Alarm forgetting_;  // what was written, once nothing more is
  double lastWrite_ = 0;
  // What is watched, and the variable that brings what is written to those who watch.
  WeakRegistry<std::string, BehaviorNode> watched_;
  WeakRegistry<std::string, VariableNode> writes_;
};

}  // namespace talvo
