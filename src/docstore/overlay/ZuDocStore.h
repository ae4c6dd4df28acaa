#pragma once

// An overlay store, for any thread: the documents of a catalog, or a user's cached ones, as the
// service last sent them, with the local edits that it doesn't have yet. A worker of its own keeps
// them; all clients of one store, on whatever threads, reach the same worker.
//
// DocumentStore.h has the operations, and opens the store that the app has chosen.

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
  /// Each ":memory:" or ":temp:" is a new store, which goes with its last client; its `catalogId()`
  /// names it again. Raises an Error for any other text that is no id, and where the app has chosen
  /// the slot store.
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
  // For the store's index; see FileLineage.h.
  Promise<int64_t> unseenFromP();
  Promise<void> beginToFollowP();
  void retire() override { worker_->retire(); }
  Promise<Value> halt() override;
  Promise<void> PERF_collectQueryPerformanceStats();
  Promise<void> PERF_dumpQueryPerformanceStats();
  /// Has the worker write which lines of scripts it has run (tools/coverage/DumpCoverage.h).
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
  /// What the worker is told of an edit.
  Table checkedEdit(const Table& args) const;
  using Address = std::pair<std::string, std::string>;  // a document's id and type
  void readDocument(const Address& address);
  void refreshDocuments();
  void refreshLater();
  void takeChanges(const Outcome& outcome);
  void show(const Address& address, const Table& changed);

  std::string catalogId_;
  Log& log_;
  Ref<HxWorkerThread> worker_;
  Behavior<int64_t> docChangeCounterB_;
  WeakRegistry<Address, VariableNode> documents_;
  // Up to which number the documents here are current.
  double currentDocChangeCounter_ = 0;
  bool isUpdatingDocValues_ = false;
  std::set<Address> unread_;  // documents that show an error
  HxTimer::Alarm retry_;
};

}  // namespace talvo
