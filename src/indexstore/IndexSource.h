#pragma once

// The documents from which an index is created, whichever kind of store keeps them, for the index's
// worker. A change counter is here always the number that the next write will take.

#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"

namespace talvo {

class IndexSource final : public Closeable {
 public:
  /// Returns an id that opens the same store on another thread.
  static std::string idOf(const HxDocStore& store) { return store.path(); }
  static std::string idOf(const ZuDocStore& store) { return "ZuDocStore " + store.catalogId(); }
  /// Opens the store. Raises the errors of the stores' constructors.
  explicit IndexSource(std::string_view docStoreId);

  const std::string& id() const noexcept { return id_; }
  /// Whether the documents are in an overlay store. Otherwise they are in a slot store.
  bool isOverlayStore() const noexcept { return overlayStore_ != nullptr; }
  /// The path of a slot store, or the catalog id of an overlay store.
  const std::string& location() const {
    return overlayStore_ ? overlayStore_->catalogId() : slotStore_->path();
  }

  Promise<int64_t> nextChangeCounterP();
  Behavior<int64_t> nextChangeCounterB();
  /// Returns a page of the documents written since `from`; see PageRequest.h.
  Promise<Table> changedDocsP(int64_t from);

  // The cross-check value, by which an index recognises its documents. The store keeps it.

  /// Absent if the store never had an index.
  Promise<Value> crossCheckP();
  Promise<void> setCrossCheckP(const std::string& value);

  // How an index notices that the store was replaced by an older backup; see FileLineage.h.

  /// Returns the lowest change counter that an index of this store can't include yet.
  Promise<int64_t> unseenFromP();
  /// Records that the index has compared itself with the store, and includes all changes from now
  /// on.
  Promise<void> beginToFollowP();

  std::string_view className() const noexcept override { return "IndexSource"; }
  std::string toText() const override {
    return slotStore_ ? slotStore_->toText() : overlayStore_->toText();
  }

 private:
  std::string id_;
  // Exactly one of these is set.
  Ref<HxDocStore> slotStore_;
  Ref<ZuDocStore> overlayStore_;
};

}  // namespace talvo
