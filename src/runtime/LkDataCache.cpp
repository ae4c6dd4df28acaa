#include "runtime/LkDataCache.h"

#include "core/HxTimer.h"
#include "core/ModuleRegistry.h"
#include "platform/HxCurrentThread.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxRequestDispatcher.h"
#include "runtime/LkDataCacheImp.h"
#include "util/LkData.h"

namespace talvo {

using LkReactive::constantB;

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
          auto store = make<LkDataCacheImp>(argument, HxTimer::afterDelayDo);
          // Nobody waits for what is written.
          if (argument.starts_with("write:"))
            HxCurrentThread::setThreadPriority(Threads::Priority::low);
          onMessage("fetchCachedData",
                    [store](std::string_view key) { return store->fetchCachedData(key); });
          onMessage("enumerateKeys", [store](std::optional<std::string_view> from) {
            return store->enumerateKeys(from);
          });
          onMessage("path", [store] {
            auto path = store->path();
            return path ? Answer(Outcome::data(*path)) : Answer();
          });
          onMessageNoCancel("storeCachedData", [store](std::string_view key, Ref<DataBlob> data) {
            return store->storeCachedData(key, std::move(data));
          });
          onMessageNoCancel("removeData",
                            [store](std::string_view key) { store->removeData(key); });
          onMessageNoCancel("commitCachedData", [store] { store->commitCachedData(); });
          onMessageNoCancel("vacuum", [store] { store->vacuum(); });
          onMessageNoCancel("haltAndDelete",
                            [store](bool isLast) { store->haltAndDelete(isLast); });
        }));
  });
}

LkDataCache::LkDataCache(const std::string& path)
    : writer_(make<HxWorkerThread>("LkDataCacheImp", "write:" + path)),
      // The writer opens the store first, since it may have to make it.
      reader_(make<HxWorkerThread>("LkDataCacheImp", writer_->threadIsReadyP()->mapDataP(
                                                         [path] { return "read:" + path; }))),
      reads_(HxRateLimiters::makeDualRateLimiters(HxQueueing::Order::oldestFirst, kReads)) {
  addCloseTarget(writer_);
  addCloseTarget(reader_);
}

AnyPromise LkDataCache::askWriterP(const char* message, Values values) {
  // Made now, the request is carried out even if this cache closes before the workers are ready.
  return reader_->threadIsReadyP()->mapDataP(writer_->requestP(message, std::move(values)));
}

AnyPromise LkDataCache::readP(const std::string& key, Priority priority) {
  const auto& limiter = priority == Priority::high ? reads_.high : reads_.low;
  return limiter->enqueueP(
      [reader = reader_, key] { return reader->requestP("fetchCachedData", {key}); });
}

AnyPromise LkDataCache::getP(const std::string& key, Priority priority) {
  if (Ref<DataBlob> data = blobs_.find(key))
    return LkPromises::resolvedPromiseP(Outcome::data(data));
  auto remember = [weak = Weak(this), key](const Value& found) {
    Ref<LkDataCache> self = weak.lock();
    if (auto* data = found.as<DataBlob>(); data && self) self->blobs_.set(key, data);
  };
  return readP(key, priority)
      ->mapP([weak = Weak(this), key, remember](const Outcome& read) -> Resolution {
        if (!read.isData()) {
          Universe::current().process().print("Data cache read error: " + read.toText());
          return {};
        }
        if (!read[0].isAbsent()) {
          remember(read[0]);
          return {};
        }
        // The writer may have stored it only now.
        Ref<LkDataCache> self = weak.lock();
        if (!self || self->writer_->hasBeenOrWillBeClosed())
          return Outcome::error("Read request outlived the data cache");
        return self->askWriterP("fetchCachedData", {key})->mapDataP(remember);
      });
}

AnyBehavior LkDataCache::getB(const std::string& key, Priority priority) {
  if (Ref<DataBlob> data = blobs_.find(key)) return constantB(data);
  if (AnyBehavior shared = watched_.find(key); shared && !shared->isErrorNow())
    return shared->relayB(true);

  VariableBehavior write = LkReactive::variableB();
  Promise read = getP(key, priority)->mapDataP([write = Weak(write.get())](Value found) {
    if (found.isAbsent()) return Values{found, "cache miss"};
    if (Ref<VariableNode> open = write.lock()) open->close();
    return Values{found};
  });
  Behavior reading = LkReactivePromiseBridge::promiseToBehavior(read, {{}, "reading"});
  Behavior shared = write->closingMapSwitchB(
      [reading](Value written) { return written.isAbsent() ? reading : constantB(written); });
  writes_.set(key, write.get());
  watched_.set(key, shared.get());
  return shared->relayB(true);
}

/// A brigade lets go only when something more comes, and an import may leave hundreds of previews.
void LkDataCache::forgetWrittenLater() {
  forgetting_ = HxTimer::Alarm(HxTimer::dueTick(kRecent), [this](HxTimer::End end) {
    if (end == HxTimer::End::canceled) return;
    double now = Universe::current().process().clock().monotonic();
    if (now < lastWrite_ + kRecent) return forgetWrittenLater();
    written_.purge();
    lastWrite_ = 0;
  });
}

AnyPromise LkDataCache::putP(const std::string& key, const Ref<DataBlob>& data) {
  // A blob of its own, since the caller may close the other. Both share their bytes.
  Ref<DataBlob> stored = blobs_.find(key);
  if (!stored) {
    stored = LkData::make(*data);
    blobs_.set(key, stored.get());
  }
  written_(stored);
  if (std::exchange(lastWrite_, Universe::current().process().clock().monotonic()) == 0)
    forgetWrittenLater();
  if (Ref<VariableNode> write = writes_.find(key)) {
    write->set(stored);
    write->close();
  }
  return askWriterP("storeCachedData", {key, stored})
      ->mapDataP([stored] { return stored; })
      ->runUntilDoneP();
}

AnyPromise LkDataCache::removeP(const std::string& key) {
  return askWriterP("removeData", {key})->runUntilDoneP();
}

AnyPromise LkDataCache::enumerateKeysP(const std::optional<std::string>& from) {
  return askWriterP("enumerateKeys", {from ? Value(*from) : Value()});
}

AnyPromise LkDataCache::vacuum() { return askWriterP("vacuum"); }

AnyPromise LkDataCache::pathP() {
  if (!path_) path_ = reader_->requestP("path")->runUntilDoneP();
  return path_;
}

void LkDataCache::forgetBlobs() {
  written_.purge();
  blobs_ = {};
  watched_ = {};
  writes_ = {};
}

AnyPromise LkDataCache::haltAndDeleteP() {
  forgetBlobs();
  AnyPromise deleted =
      askWriterP("haltAndDelete", {false})->mapDataP(reader_->requestP("haltAndDelete", {true}));
  deleted->whenResolvedDo([alive = Ref(this)](const Outcome&) { alive->close(); })->runUntilDone();
  return deleted;
}

}  // namespace talvo
