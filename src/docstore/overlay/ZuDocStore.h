#pragma once

// An overlay store, for use on any thread. It keeps the documents of a catalog, or a user's cached
// ones, as the service last sent them, together with the local edits that the service doesn't have
// yet. A worker thread of its own does the work. All clients of one store reach the same worker.
//
// DocumentStore.h describes the operations, and opens the kind of store that the app has chosen.

#include <set>

#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "core/WeakRegistry.h"
#include "docstore/DocumentStore.h"
#include "runtime/cache/LkDataCache.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class ZuDocStore final : public DocumentStore {
 public:
  /// Opens the store of a catalog or user. ":memory:" and ":temp:" each create a new store, which
  /// is deleted with its last client. Until then, its `catalogId()` opens it for further clients.
  /// Raises an Error for any other text that isn't an id, and if the app has chosen the slot store.
  explicit ZuDocStore(std::string_view storeId);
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
  Promise<void> resolveConflictP(std::string_view docType, std::string_view docId,
                                 int64_t changeCounter, std::string_view resolveWith,
                                 const Table& overlay = {}) override;
  Behavior<int64_t> docChangeCounterB() override;
  Promise<int64_t> docChangeCounterP() override;
  Promise<Table> changedDocsP(const Table& args) override;
  Promise<Value> localStateP(std::string_view name) override;
  Behavior<Value> localStateB(std::string_view name) override;
  Running<void> setLocalStateP(std::string_view name, const Value& value) override;
  // For the store's index, which follows all changes; see FileLineage.h.
  Promise<int64_t> unseenFromP();
  Promise<void> beginToFollowP();
  void retire() override { worker_->retire(); }
  Promise<Value> halt() override;
  Promise<void> PERF_collectQueryPerformanceStats();
  Promise<void> PERF_dumpQueryPerformanceStats();
  /// Makes the worker write down which lines of scripts it has run (tools/coverage/DumpCoverage.h).
  AnyPromise DEBUG_dumpCoverageP(const std::string& folder);

  std::string_view className() const noexcept override { return "ZuDocStore"; }
  std::string toText() const override { return "ZuDocStore( " + catalogId_ + " )"; }

 protected:
  void onClose() override;

 private:
  template <class R>
  auto writeP(Asked<R> message) {
    return worker_->requestP(std::move(message))->runUntilDoneP();
  }
  /// Checks the arguments of an edit and returns them in the form that the worker takes.
  Table checkedEdit(const Table& args) const;
  using Address = std::pair<std::string, std::string>;  // a document's id and type
  void readDocument(const Address& address);
  void refreshDocuments();
  void scheduleRefresh();
  void applyChanges(const Outcome& outcome);
  void updateDocument(const Address& address, const Table& changed);

  std::string catalogId_;
  Log& log_;
  Ref<HxWorkerThread> worker_;
  Behavior<int64_t> docChangeCounterB_;
  WeakRegistry<Address, VariableNode> documents_;
  // The documents watched here include all changes with a lower number than this.
  double currentDocChangeCounter_ = 0;
  bool isUpdatingDocValues_ = false;
  std::set<Address> unread_;  // documents that couldn't be read
  HxTimer::Alarm retry_;
};

}  // namespace talvo
