/*
 * Gives an index one interface to two kinds of document store. The constructor chooses the store
 * from the id, and every later call goes to whichever of the two pointers is set. Both kinds offer
 * pages of changes and keep a cross-check value, but with different requests, and the counter of a
 * slot store is moved by one.
 */
#include "indexstore/IndexSource.h"

namespace talvo {

namespace {

// The space belongs to the prefix: idOf writes it before the catalog id, and the constructor cuts
// off exactly this length.
constexpr std::string_view kOverlayStore = "ZuDocStore ";
constexpr const char* kCrossCheck = "indexStoreCrossCheck";
/// The slot in which a slot store keeps the cross-check value, away from all documents.
constexpr const char* kSlot = "hxIndexStore";

// A slot store reports the last number used, so 41 becomes 42; an overlay store's counter is
// passed on as it is.
int64_t nextAfter(int64_t last) { return last + 1; }

}  // namespace

IndexSource::IndexSource(std::string_view docStoreId) : id_(docStoreId) {
  if (docStoreId.starts_with(kOverlayStore)) {
    overlayStore_ = make<ZuDocStore>(docStoreId.substr(kOverlayStore.size()));
    addCloseTarget(overlayStore_);
  } else {
    slotStore_ = HxDocStore::atPath(docStoreId);
    addCloseTarget(slotStore_);
  }
  mustClose();
}

Promise<int64_t> IndexSource::nextChangeCounterP() {
  if (overlayStore_) return overlayStore_->docChangeCounterP();
  return slotStore_->docChangeCounterP()->mapDataP(&nextAfter);
}

Behavior<int64_t> IndexSource::nextChangeCounterB() {
  if (overlayStore_) return overlayStore_->docChangeCounterB();
  return slotStore_->docChangeCounterB()->mapB(&nextAfter);
}

Promise<Table> IndexSource::changedDocsP(int64_t from) {
  if (overlayStore_) return overlayStore_->changedDocsP({{"fromChangeCounter", from}});
  return slotStore_->changedDocsP({{"fromChangeCounter", from}, {"slot", "main"}});
}

Promise<Value> IndexSource::crossCheckP() {
  if (overlayStore_) return overlayStore_->localStateP(kCrossCheck);
  return slotStore_->docValueP(kCrossCheck, kSlot)->mapDataP([](const Table& document) {
    return document["crossCheck"];
  });
}

Promise<void> IndexSource::setCrossCheckP(const std::string& value) {
  if (overlayStore_) return overlayStore_->setLocalStateP(kCrossCheck, value);
  // Id and slot must stay those that crossCheckP asks for.
  return slotStore_->setDocValueP({{"_id", kCrossCheck}, {"_slot", kSlot}, {"crossCheck", value}});
}

Promise<int64_t> IndexSource::unseenFromP() {
  return overlayStore_ ? overlayStore_->unseenFromP() : slotStore_->unseenFromP();
}

Promise<void> IndexSource::beginToFollowP() {
  return overlayStore_ ? overlayStore_->beginToFollowP() : slotStore_->beginToFollowP();
}

}  // namespace talvo
