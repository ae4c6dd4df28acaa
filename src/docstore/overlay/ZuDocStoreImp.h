#pragma once

// The worker's side of an overlay store: it owns the database and does the work, one request at a
// time. Other threads reach it through ZuDocStore.
//
// Of each document the store keeps two things: the value that the service had last, and beside it
// the local overlay (LocalOverlay.h), which holds the user's edits that the service doesn't have
// yet. Readers see the one with the other applied. A new value from the service never takes an edit
// away that still says something: where both changed the same field in different ways, the edit
// stays and the document gets a `_conflict` with the service's values, until somebody resolves it.
//
// Every write takes the next number of the store's one change counter, so whoever remembers a
// number can ask for all that has changed since. Unlike the slot store, this one tells the number
// that the next write will take.
//
// What was written is on the disk when an operation returns, and only then do watchers hear of it.
// What fails is thrown, and has changed nothing.

#include <deque>

#include "core/HxCloseSupport.h"
#include "core/WeakRegistry.h"
#include "database/LkDatabase.h"
#include "docstore/FieldPath.h"
#include "docstore/FileLineage.h"
#include "reactive/LkReactive.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo {

class ZuDocStoreImp final : public Closeable {
 public:
  /// The documents of a catalog, or of a user: an id of 32 hexadecimal digits. Or ":memory:" or
  /// ":temp:", whatever follows, for a database of this store's own that goes with it.
  explicit ZuDocStoreImp(std::string_view storeId);

  // Documents.

  /// The document, with `_docId`, `_docType` and `_changeCounter`, and its local overlay. With
  /// `separateValues` the first is what the service had, without the overlay. A document of
  /// another type counts as none.
  Values docValue(std::string_view docType, std::string_view docId, bool separateValues = false);
  /// Merges `overlay` into the local overlays of the documents `docIds`, all or none, and makes
  /// those of them that are missing; they get the type `docType`. With `addRevTimestamp` the
  /// documents also tell when and on which device. With `onlyWhile`, such as {field =
  /// "_localOnly/preview/md5", value = "0f3a..."}, it leaves documents alone in which that field
  /// has another value by now.
  void applyOverlay(const Table& args);
  /// The same for a list of up to 1000 such edits, all or none.
  void applyOverlays(const Table& edits);
  /// Keeps what the service has now. When it had the same before, only edits end that say the same,
  /// too. With `clearsLocalOverlay` the local edits are given up.
  void setServerValue(std::string_view docType, std::string_view docId, const Table& serverValue,
                      bool clearsLocalOverlay = false);
  /// The same for a list of documents, each {docType = ..., docId = ..., value = ...}. Where this
  /// follows an upload, `taken` has the fields that were sent: only what was edited since is left.
  /// Gives a list of those that can't be kept for what they hold, each {docId = ..., error = ...};
  /// all others are kept, or none.
  Table setServerValues(const Table& documents);
  /// Ends a conflict: "local" keeps the edits, to be sent to the service; "server" gives them up.
  /// With that it merges `overlay` into what is left of them. Raises an Error unless the document
  /// still has that number and is in conflict.
  void resolveConflict(std::string_view docType, std::string_view docId, int64_t changeCounter,
                       std::string_view resolveWith, const Table& overlay = {});

  /// The number that the next write will take; 1 for a new store.
  int64_t docChangeCounter() { return database_->getChangeCounter(); }
  Behavior<int64_t> addDocChangeCounterRequest() { return currentChangeCounterB_->relayB(); }
  /// For the store's index.
  FileLineage& lineage() noexcept { return lineage_; }
  /// A page of the documents written since; see PageRequest.h.
  Table changedDocs(const Table& args);

  // Values of the device's own, by name. Absent is as good as none.

  Value localState(std::string_view name);
  Behavior<Value> localStateB(const std::string& name);
  void setLocalState(const std::string& name, const Value& value);

  /// The path of a store's file, or false when it has none.
  static Value fileOf(std::string_view storeId);
  void PERF_collectQueryPerformanceStats() { database_->PERF_collectQueryPerformanceStats(); }
  void PERF_dumpQueryPerformanceStats() { database_->PERF_dumpQueryPerformanceStats(); }
  /// The latest conflicts, if there were any since the store opened.
  std::optional<LogSection> sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "ZuDocStoreImp"; }
  std::string toText() const override { return "ZuDocStoreImp( " + database_->path() + " )"; }

 private:
  struct Row {
    std::string docType;
    int64_t changeCounter;
    Value serverValue;  // absent as long as the service has sent none
    Value localOverlay;
    /// With the overlay applied.
    Table document(std::string_view docId) const;
  };
  static Row readRow(const HxSQLiteStatement& row);
  /// Raises an Error for a document of another type, if one is given.
  std::optional<Row> findRow(std::string_view docId, std::optional<std::string_view> docType = {});
  /// Of a damaged document only what can still be read stays, for the service sends the rest anew.
  std::optional<Row> findWhatIsWhole(std::string_view docId);
  void insert(std::string_view docId, std::string_view docType, const Value& serverValue,
              const Table& localOverlay);

  /// An edit as it is carried out, once its arguments are known to be good.
  struct Edit {
    Table docIds;
    Table overlay;
    std::optional<std::string> docType = {};
    std::optional<FieldPath> condition = {};
    Value expected = {};  // what that field has to hold
  };
  static Edit editFrom(const Table& args);
  void carryOut(const Edit& edit);
  enum class Edits : uint8_t { keep, giveUp };
  void mergeInto(std::string_view docId, std::optional<std::string_view> docType,
                 const Table& overlay, Edits edits);
  // Both give an entry for the log of conflicts, if one began or ended.
  Value putServerValue(std::string_view docType, std::string_view docId, const Table& serverValue,
                       bool clearsLocalOverlay, const Value& taken = {});
  Value rebase(std::string_view docType, std::string_view docId, const Row& stored,
               const Table& serverValue, bool clearsLocalOverlay, const Value& taken);

  void logConflict(const Value& entry);

  /// Runs the work in a transaction, then tells the watchers.
  void change(const std::function<void()>& work);

  Ref<LkDatabase> database_;
  FileLineage lineage_{*database_};
  Variable<int64_t> currentChangeCounterB_{1};
  WeakRegistry<std::string, VariableNode> localStateBehaviors_;
  std::deque<Value> conflictDetectedLog_;  // the oldest first
};

}  // namespace talvo
