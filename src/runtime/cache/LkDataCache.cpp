#include "runtime/cache/LkDataCache.h"

#include "core/HxTimer.h"
#include "core/ModuleRegistry.h"
#include "platform/HxCurrentThread.h"
#include "runtime/cache/LkDataCacheImp.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkData.h"

namespace talvo {

namespace Messages = LkDataCacheMessages;
using LkReactive::constantB;
using Blob = LkDataCache::Blob;

namespace {

constexpr size_t kReads = 3;    // at a time, of each priority
constexpr double kRecent = 10;  // seconds

}  // namespace

void LkDataCache::addWorkersTo(ModuleRegistry& registry) {
  registry.add("LkDataCacheImp", [](Module& module) {
    module.functions.emplace(
        "initMessageProcessor", Function([](std::string_view argument) {
          using HxRequestDispatcher::onMessage;
          using HxRequestDispatcher::onMessageNoCancel;
          auto store = make<LkDataCacheImp>(argument);
          // Writing has a low priority, since nobody waits for it.
          if (argument.starts_with("write:"))
            HxCurrentThread::setThreadPriority(Threads::Priority::low);
          onMessage(Messages::fetchCachedData,
                    [store](std::string_view key) { return store->fetchCachedData(key); });
          onMessage(Messages::enumerateKeys, [store](std::optional<std::string_view> from) {
            return store->enumerateKeys(from);
          });
          onMessage(Messages::path, [store] {
            auto path = store->path();
            return path ? Outcome::data(*path) : Outcome::data(true);
          });
          onMessageNoCancel(Messages::storeCachedData, [store](std::string_view key, Blob data) {
            return store->storeCachedData(key, std::move(data));
          });
          onMessageNoCancel(Messages::storeAll, [store](Table blobs) { store->storeAll(blobs); });
          onMessageNoCancel(Messages::removeData,
                            [store](std::string_view key) { store->removeData(key); });
          onMessageNoCancel(Messages::commitCachedData, [store] { store->commitCachedData(); });
          onMessageNoCancel(Messages::vacuum, [store] { store->vacuum(); });
          onMessageNoCancel(Messages::haltAndDelete,
                            [store](bool isLast) { store->haltAndDelete(isLast); });
        }));
  });
}

LkDataCache::LkDataCache(const std::string& path)
    : writer_(make<HxWorkerThread>("LkDataCacheImp", "write:" + path)),
      // The writer opens the store first, since it may have to create it.
      reader_(make<HxWorkerThread>("LkDataCacheImp", writer_->threadIsReadyP()->mapDataP(
                                                         [path] { return "read:" + path; }))),
      reads_(HxRateLimiters::makeDualRateLimiters(HxQueueing::Order::oldestFirst, kReads)) {}

void LkDataCache::onClose() {
  if (isBeingDeleted_) return;  // the workers close when the files are deleted
  writer_->close();
  reader_->close();
}

template <class R>
AnswerAs<R> LkDataCache::askWriterP(Asked<R> message) {
  // Data that arrives while its catalog is closing is dropped.
  if (writer_->hasBeenOrWillBeClosed()) return Outcome::canceled();
  // The request is created right away. So it is carried out even if this cache closes before the
  // workers are ready.
  return reader_->threadIsReadyP()->mapDataP(writer_->requestP(std::move(message)));
}

Promise<std::optional<Blob>> LkDataCache::readP(const std::string& key, Priority priority) {
  const auto& limiter = priority == Priority::high ? reads_.high : reads_.low;
  return limiter->enqueueP([reader = reader_, key]() -> Promise<std::optional<Blob>> {
    if (reader->hasBeenOrWillBeClosed()) return Outcome::error("The data cache has closed");
    return reader->requestP(Messages::fetchCachedData(key));
  });
}

Promise<std::optional<Blob>> LkDataCache::getP(const std::string& key, Priority priority) {
  if (Blob data = blobs_.find(key)) return Outcome::data(data);
  auto remember = [weak = Weak(this), key](std::optional<Blob> found) {
    Ref<LkDataCache> self = weak.lock();
    if (found && self) self->blobs_.set(key, found->get());
  };
  return readP(key, priority)
      ->observeP([reader = reader_](const Outcome& read) {
        if (!read.isData() && !read.isCanceled() && !reader->hasBeenOrWillBeClosed())
          Universe::current().process().print("Data cache read error: " + read.toText());
      })
      ->mapDataP(
          [weak = Weak(this), key](std::optional<Blob> found) -> Resolved<std::optional<Blob>> {
            if (found) return found;
            // The writer may have stored the blob in the meantime.
            Ref<LkDataCache> self = weak.lock();
            if (!self || self->hasBeenOrWillBeClosed())
              return Outcome::error("Read request outlived the data cache");
            return self->askWriterP(Messages::fetchCachedData(key));
          })
      ->mapDataP(remember);
}

Behavior<std::optional<Blob>, std::optional<std::string>> LkDataCache::getB(const std::string& key,
                                                                            Priority priority) {
  using Preview = Behavior<std::optional<Blob>, std::optional<std::string>>;
  if (Blob data = blobs_.find(key)) return Preview(constantB(data));
  VariableBehavior watched = watched_.find(key);
  if (!watched || watched->isErrorNow()) {
    watched = LkReactive::variableB({{}, "reading"});
    watched_.set(key, watched.get());
    getP(key, priority)
        ->whenResolvedDo([watched = watched.get()](const Outcome& read) {
          if (!read.isData()) {
            watched->setError(read[0]);
          } else if (read[0].isAbsent()) {
            watched->set(Values{{}, "cache miss"});
          } else {
            watched->set(read[0]);
            watched->close();
          }
        })
        ->attachTo(watched.get());
  }
  return Preview(watched->relayB(/*autoClose=*/true));
}

/// Makes a blob available to all readers while it is being written. Returns the blob object that
/// they share.
Blob LkDataCache::remember(const std::string& key, const Blob& data) {
  // Not the caller's blob object, since the caller may close it. Both objects share their bytes.
  Blob stored = blobs_.find(key);
  if (!stored) {
    stored = LkData::make(*data);
    blobs_.set(key, stored.get());
  }
  // LkBucketBrigade only releases old blobs when new ones are added. After an import it may hold
  // hundreds of previews, so this releases them after a pause.
  written_(stored);
  forgetting_ = HxTimer::alarmAfter(kRecent, [this] { written_.purge(); });
  if (Ref<VariableNode> watched = watched_.find(key)) {
    watched->set(stored);
    watched->close();
  }
  return stored;
}

Running<Blob> LkDataCache::putP(const std::string& key, const Blob& data) {
  const Blob stored = remember(key, data);
  return askWriterP(Messages::storeCachedData(key, stored))
      ->mapDataP([stored] { return stored; })
      ->runUntilDoneP();
}

Running<void> LkDataCache::putAllP(const Table& blobs) {
  Table stored;
  for (auto [key, blob] : blobs) stored.set(key, remember(key.toText(), Blob(blob.as<DataBlob>())));
  return askWriterP(Messages::storeAll(stored))->runUntilDoneP();
}

Running<void> LkDataCache::removeP(const std::string& key) {
  return askWriterP(Messages::removeData(key))->runUntilDoneP();
}

Promise<Table> LkDataCache::enumerateKeysP(const std::optional<std::string>& from) {
  return askWriterP(Messages::enumerateKeys(from));
}

Promise<void> LkDataCache::vacuum() { return askWriterP(Messages::vacuum()); }

Promise<std::string> LkDataCache::pathP() {
  // If the store couldn't be opened, this asks again.
  if (!path_ || (path_->isResolved() && !path_->outcome().isData()))
    path_ = reader_->requestP(Messages::path())->runUntilDoneP();
  return path_;
}

Promise<void> LkDataCache::haltAndDeleteP() {
  written_.purge();
  blobs_ = {};
  watched_ = {};
  isBeingDeleted_ = true;
  retire();
  Promise<void> deleted = askWriterP(Messages::haltAndDelete(false))->mapDataP([reader = reader_] {
    reader->retire();
    return reader->requestP(Messages::haltAndDelete(true));
  });
  deleted
      ->whenResolvedDo([alive = Ref(this)](const Outcome&) {
        alive->isBeingDeleted_ = false;
        if (alive->hasBeenOrWillBeClosed()) alive->onClose();
      })
      ->runUntilDone();
  return deleted;
}

}  // namespace talvo
