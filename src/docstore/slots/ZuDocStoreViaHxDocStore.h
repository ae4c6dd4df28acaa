#pragma once

// Gives a slot store the interface of the overlay store, for an app that keeps all documents there.
//
// The current document is in the slot "main". The service's last value is in the slot
// "oldZuDocStore-resolved". New values from the service are merged into "main" as a sync agent does
// it (SyncInbox.h). In a conflict the local edit stays. Local state is in the slot "local".
//
// Fields are named as in the overlay store, such as `_docId` and `_docType`. Only the overlay store
// has the options `separateValues` and `addRevTimestamp`.

#include "docstore/DocumentStore.h"
#include "docstore/slots/SyncInbox.h"

namespace talvo {

class ZuDocStoreViaHxDocStore final : public DocumentStore {
 public:
  /// Uses a slot store that the caller has opened, and will close.
  ZuDocStoreViaHxDocStore(const Ref<HxDocStore>& store, std::string_view storeId);
  const std::string& catalogId() const noexcept override { return catalogId_; }

  Promise<Value, Value> docValueOnceP(std::string_view docType, std::string_view docId,
                                      const Table& options = {}) override;
  Behavior<Table, std::optional<bool>> docValueB(std::string_view docType,
                                                 std::string_view docId) override;
  Running<void> setServerValueP(std::string_view docType, std::string_view docId,
                                const Table& value, const Table& options = {}) override;
  Running<Table> setServerValuesP(const Table& documents) override;
  Running<void> applyOverlayToDocumentP(const Table& args) override;
  Running<void> applyOverlaysP(const Table& edits) override;
  /// Raises an Error: this interface doesn't show conflicts, so it can't resolve them.
  Promise<void> resolveConflictP(std::string_view docType, std::string_view docId,
                                 int64_t changeCounter, std::string_view resolveWith,
                                 const Table& overlay = {}) override;
  Behavior<int64_t> docChangeCounterB() override;
  Promise<int64_t> docChangeCounterP() override;
  Promise<Table> changedDocsP(const Table& args) override;
  Promise<Value> localStateP(std::string_view name) override;
  Behavior<Value> localStateB(std::string_view name) override;
  Running<void> setLocalStateP(std::string_view name, const Value& value) override;
  void retire() override { store_->retire(); }
  /// Raises an Error: only the caller who opened the slot store closes it.
  Promise<Value> halt() override;

  std::string_view className() const noexcept override { return "ZuDocStoreViaHxDocStore"; }
  std::string toText() const override { return "ZuDocStore wrapper for " + store_->toText(); }

 private:
  Running<Table> mergeServerValuesP(Table documents);
  Running<void> mergeServerValueP(Table document, bool replacesEdits);

  const Ref<HxDocStore> store_;
  const std::string catalogId_;
  const Ref<SyncInbox> inbox_;
};

}  // namespace talvo
