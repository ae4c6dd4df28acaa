#pragma once

// The documents that an index is made of, whichever kind of store keeps them, for the index's
// worker. Change counters are here always told by the next one: the number that the next write will
// take.

#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"

namespace talvo {

class IndexSource final : public Closeable {
 public:
  /// Names a store across threads, with its kind.
  static std::string idOf(const HxDocStore& store) { return store.path(); }
  static std::string idOf(const ZuDocStore& store) { return "ZuDocStore " + store.catalogId(); }
  /// Raises the errors of the stores' constructors.
  explicit IndexSource(std::string_view docStoreId);

  const std::string& id() const noexcept { return id_; }
  /// Whether it is an overlay store.
  bool isOverlayStore() const noexcept { return overlayStore_ != nullptr; }
  /// A slot store's path, or the catalog's id of an overlay store.
  const std::string& place() const {
    return overlayStore_ ? overlayStore_->catalogId() : slotStore_->path();
  }

  Promise<int64_t> nextChangeCounterP();
  Behavior<int64_t> nextChangeCounterB();
  /// A page of documents (see PageRequest.h).
  Promise<Table> changedDocsP(int64_t from);

  // The store keeps a value by which its index knows it again.

  /// Absent in a store that never had an index.
  Promise<Value> crossCheckP();
  Promise<void> setCrossCheckP(std::string value);
  /// An index that belongs to the store has taken in no change of this number or a later one.
  Promise<int64_t> unseenFromP();

  std::string_view className() const noexcept override { return "IndexSource"; }
  std::string toText() const override {
    return slotStore_ ? slotStore_->toText() : overlayStore_->toText();
  }

 private:
  std::string id_;
  // One of them.
  Ref<HxDocStore> slotStore_;
  Ref<ZuDocStore> overlayStore_;
};

}  // namespace talvo
