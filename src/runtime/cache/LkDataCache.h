#pragma once

// Blobs by key on disk, such as the renditions of a catalog's photos by the MD5 of their bytes. Two
// worker threads do the disk's work: one writes, the other reads.
//
//   auto previews = make<LkDataCache>(folder);
//   auto preview = previews->getB(md5, LkDataCache::Priority::high);
//   previews->putP(md5, rendition);
//
// A blob that somebody on this thread uses, or that was written lately, comes from memory. Caches
// of the same path share their workers. A key is written once: it keeps its first blob.

#include "core/HxTimer.h"
#include "core/PlainValues.h"
#include "core/WeakRegistry.h"
#include "runtime/workers/HxRateLimiters.h"
#include "runtime/workers/HxWorkerThread.h"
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

  using Blob = Ref<DataBlob>;

  /// The blob; absent when there is none.
  Promise<std::optional<Blob>> getP(const std::string& key, Priority priority = Priority::low);
  /// Holds the blob, or (absent, "reading") and (absent, "cache miss") as long as there is none. It
  /// follows what is written through this cache. All who watch a key share one read, which is tried
  /// again after an error.
  Behavior<std::optional<Blob>, std::optional<std::string>> getB(const std::string& key,
                                                                 Priority priority = Priority::low);

  // What is asked for here happens also when nobody keeps the promise.

  /// The blob, once it is stored.
  Running<Blob> putP(const std::string& key, const Blob& data);
  /// The same for several by their keys, all or none; the disk is waited for only once.
  Running<void> putAllP(const Table& blobs);
  /// Who uses the blob may go on, and until then it is still found.
  Running<void> removeP(const std::string& key);

  /// The keys that come next, as a list: from the beginning, or behind the given one. The list is
  /// empty when there are no more.
  Promise<Table> enumerateKeysP(const std::optional<std::string>& from = {});
  /// Gives the room of removed blobs back to the disk, as much as it can in a second.
  Promise<void> vacuum();
  Promise<std::string> pathP();
  /// Who opens a cache at the same path from now on gets a new one, once this and all others that
  /// were open have closed.
  void retire() { writer_->retire(); }
  /// The same, and deletes all that is stored.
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
  HxTimer::Alarm forgetting_;  // what was written, once nothing more is
  WeakRegistry<std::string, VariableNode> watched_;
};

}  // namespace talvo
