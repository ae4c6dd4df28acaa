#include "indexstore/IndexSource.h"

namespace talvo {

namespace {

constexpr std::string_view kOlder = "ZuDocStore ";
constexpr const char* kCrossCheck = "indexStoreCrossCheck";
/// Where the framework store keeps it, out of the way of all documents.
constexpr const char* kSlot = "hxIndexStore";

int64_t nextAfter(int64_t last) { return last + 1; }

}  // namespace

IndexSource::IndexSource(std::string_view docStoreId) : id_(docStoreId) {
  if (docStoreId.starts_with(kOlder)) {
    older_ = make<ZuDocStore>(docStoreId.substr(kOlder.size()));
    addCloseTarget(older_);
  } else {
    framework_ = HxDocStore::atPath(docStoreId);
    addCloseTarget(framework_);
  }
  mustClose();
}

Promise<int64_t> IndexSource::nextChangeCounterP() {
  if (older_) return older_->docChangeCounterP();
  return framework_->docChangeCounterP()->mapDataP(&nextAfter);
}

Behavior<int64_t> IndexSource::nextChangeCounterB() {
  if (older_) return older_->docChangeCounterB();
  return framework_->docChangeCounterB()->mapB(&nextAfter);
}

Promise<Table> IndexSource::changedDocsP(int64_t from) {
  if (older_) return older_->changedDocsP({{"fromChangeCounter", from}});
  return framework_->changedDocsP({{"fromChangeCounter", from}, {"slot", "main"}});
}

Promise<Value> IndexSource::crossCheckP() {
  if (older_) return older_->localStateP(kCrossCheck);
  return framework_->docValueP(kCrossCheck, kSlot)->mapDataP([](const Table& document) {
    return document["crossCheck"];
  });
}

Promise<void> IndexSource::setCrossCheckP(const std::string& value) {
  if (older_) return older_->setLocalStateP(kCrossCheck, value);
  return framework_->setDocValueP({{"_id", kCrossCheck}, {"_slot", kSlot}, {"crossCheck", value}});
}

}  // namespace talvo
