#include "runtime/cache/LkDataCacheImp.h"

#include "core/HxTimer.h"
#include "core/Universe.h"

namespace talvo {

namespace {
constexpr double kPause = 5;  // seconds
}

LkDataCacheImp::LkDataCacheImp(std::string_view argument)
    : isReader_(argument.starts_with("read:")), path_(argument.substr(argument.find(':') + 1)) {
  if (!isReader_ && !argument.starts_with("write:"))
    throw Error("Should have opened for either read or write.");
  if (path_.empty()) path_ = "LkSQLiteDataCacheDB";
  try {
    store();
  } catch (const Error& error) {
    Universe::current().process().print("Can't open the data cache " + path_ +
                                        " now: " + error.message());
  }
  HxCloseSupport::mustCloseAtThreadTermination(this);
}

LkDataCacheService& LkDataCacheImp::store() {
  if (isClosed_) throw Error("Data cache is closed.");
  if (!store_) store_.emplace(path_, share());
  return *store_;
}

Ref<DataBlob> LkDataCacheImp::fetchCachedData(std::string_view key) {
  try {
    return store().fetch(key);
  } catch (const HxSQLiteError&) {
    if (store_) throw;
    return LkDataCacheService(path_, share(), LkDataCacheService::Access::alone).fetch(key);
  }
}

Table LkDataCacheImp::enumerateKeys(std::optional<std::string_view> from) {
  return store().enumerateKeys(from);
}

Ref<DataBlob> LkDataCacheImp::storeCachedData(std::string_view key, Ref<DataBlob> data) {
  storeAll(Table{{key, data}});
  return data;
}

void LkDataCacheImp::storeAll(const Table& blobs) {
  if (isClosed_)
    throw Error("In LkDataCacheImp storeCachedData, pcall to store implementation failed");
  bool isStored = store().store(blobs);
  scheduleCheckpoint();
  if (!isStored) throw Error("Write to data cache failed");
}

void LkDataCacheImp::removeData(std::string_view key) {
  scheduleCheckpoint();
  if (!store().remove(key)) throw Error("Remove from data cache failed");
}

void LkDataCacheImp::commitCachedData() { store().checkpoint(); }

void LkDataCacheImp::vacuum() { store().vacuum(); }

std::optional<std::string> LkDataCacheImp::path() {
  return isClosed_ ? std::nullopt : std::optional(LkDataCacheService::folderOf(path_));
}

void LkDataCacheImp::haltAndDelete(bool isLast) {
  if (!isClosed_) store().haltAndDelete(isLast);
  onClose();
}

void LkDataCacheImp::scheduleCheckpoint() {
  if (checkpoint_ == Checkpoint::idle) {
    waitForPause();
  } else {
    checkpoint_ = Checkpoint::dirty;
  }
}

void LkDataCacheImp::waitForPause() {
  checkpoint_ = Checkpoint::running;
  HxTimer::afterDelayDo(kPause, [weak = Weak(this)] {
    Ref<LkDataCacheImp> self = weak.lock();
    if (!self) return;
    if (self->checkpoint_ == Checkpoint::dirty) return self->waitForPause();
    self->checkpoint_ = Checkpoint::idle;
    if (self->store_) self->store_->checkpoint();
  });
}

}  // namespace talvo
