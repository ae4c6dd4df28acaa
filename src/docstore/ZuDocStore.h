#pragma once

// An older document store, for any thread: the documents of a catalog, or a user's cached ones, as
// the service last sent them, with the local edits that it doesn't have yet. A worker of its own
// keeps them; all clients of one store, on whatever threads, reach the same worker.
//
//   auto store = make<ZuDocStore>(catalogId);
//   store->applyOverlayToDocumentP(
//       {{"docType", "album"}, {"docId", id}, {"overlay", Table{{"name", "Norway"}}}});
//   Behavior name = store->fieldValueB("album", id, "name");
//
// A write is carried out from the call on, also when its promise is dropped or the client closes.
// Reading, and resolving a conflict, begin when somebody wants the result; behaviours end when the
// client is closed. What the worker refuses, or the disk, is an error outcome with a message.
// ZuDocStoreImp.h says what the operations do.

#include "core/LkLogging.h"
#include "core/WeakRegistry.h"
#include "runtime/HxWorkerThread.h"
#include "runtime/LkDataCache.h"

namespace talvo {

class ZuDocStore final : public Closeable {
 public:
  /// The id is that of a catalog or a user. Each ":memory:" or ":temp:" is a new store, which goes
  /// with its last client; its `catalogId()` names it again. Raises an Error for any other id, and
  /// where the app has chosen the framework store (the capability "ZuDocStore.disable").
  explicit ZuDocStore(std::string_view storeId);
  const std::string& catalogId() const noexcept { return catalogId_; }

  // Documents. The options are `separateValues` to read and `clearLocalOverlay` to write.

  /// The document and its local overlay.
  Promise<Value, Value> docValueOnceP(std::string_view docType, std::string_view docId,
                                      const Table& options = {});
  /// The document; and behind it true when it is the first that isn't empty. It has no value until
  /// the first one has come.
  Behavior<Table, std::optional<bool>> docValueB(std::string_view docType, std::string_view docId);
  /// One field of a document (see FieldPath.h), and whether it is the first value. It has no value
  /// as long as the document is empty.
  Behavior<Value, bool> fieldValueB(std::string_view docType, std::string_view docId,
                                    std::string_view fieldPath);
  /// Keeps what the service has now.
  Promise<void> setServerValueP(std::string_view docType, std::string_view docId,
                                const Table& value, const Table& options = {});
  /// The same for a list of documents, each {docType = ..., docId = ..., value = ...}, in one go.
  /// Gives a list of those that the store refuses for what they hold, each {docId = ..., error =
  /// ...}.
  Promise<Table> setServerValuesP(const Table& documents);
  /// Edits the document `docId`, or all of `docIds`, by an `overlay`; see ZuDocStoreImp.h. Raises
  /// an Error for arguments that make no sense.
  Promise<void> applyOverlayToDocumentP(const Table& args);
  /// Carries out a list of up to 100 such edits, all or none; a hundred at once take a fraction of
  /// the time.
  Promise<void> applyOverlaysP(const Table& edits);
  /// Ends a conflict with "local" or "server", if the document still has that number.
  Promise<void> resolveConflictP(std::string_view docType, std::string_view docId,
                                 int64_t changeCounter, std::string_view resolveWith);

  // The number that the next write will take, and what was written since some number.

  /// Follows the counter in steps of a quarter of a second at least.
  Behavior<int64_t> docChangeCounterB();
  Promise<int64_t> docChangeCounterP();
  Promise<Table> changedDocsP(const Table& args);

  // Values of the device's own, by name.

  Promise<Value> localStateP(std::string_view name);
  Behavior<Value> localStateB(std::string_view name);
  Promise<void> setLocalStateP(std::string_view name, const Value& value);

  /// The catalog's previews.
  Ref<LkDataCache> dataCache();
  /// Closes the store for all of its clients, and gives the path of its file, or false when it has
  /// none. Null when this client has closed.
  Promise<Value> halt();
  Promise<void> PERF_collectQueryPerformanceStats();
  Promise<void> PERF_dumpQueryPerformanceStats();

  std::string_view className() const noexcept override { return "ZuDocStore"; }
  std::string toText() const override { return "ZuDocStore( " + catalogId_ + " )"; }

 protected:
  void onClose() override;

 private:
  template <class R>
  AnswerAs<R> writeP(Asked<R> message) {
    return worker_->requestP(std::move(message))->runUntilDoneP();
  }
  /// What the worker is told of an edit.
  Table checkedEdit(const Table& args) const;
  void takeFirstValue(const std::string& docId, const Outcome& outcome);
  void refreshDocuments();
  void takeChanges(const Outcome& outcome);

  std::string catalogId_;
  Log& log_;
  Ref<HxWorkerThread> worker_;
  Ref<LkDataCache> dataCache_;
  Behavior<int64_t> docChangeCounterB_;
  WeakRegistry<std::string, VariableNode> documents_;  // by id
  WeakRegistry<std::string, BehaviorNode> fields_;     // by id and path
  // Up to which number the documents here are current.
  double currentDocChangeCounter_ = 0;
  bool isUpdatingDocValues_ = false;
  bool hasMissedChanges_ = false;
};

}  // namespace talvo
