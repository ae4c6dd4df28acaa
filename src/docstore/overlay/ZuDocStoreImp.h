#pragma once

// The worker's side of an overlay store: it owns the database and does the work, one request at a
// time. Other threads reach it through ZuDocStore.
//
// For each document the store keeps two things: the service's last value, and the local overlay
// (LocalOverlay.h) with the user's edits. Readers get the value with the overlay applied. When the
// service sends a new value, EditRebase.h decides which edits stay.
//
// Every write takes the next number of the store's change counter. So whoever remembers a number
// can ask for everything that has changed since.
//
// Each operation that writes is one transaction. When it returns, its changes are on the disk; only
// then are watchers notified. Every failure is thrown, and has changed nothing (except in the case
// that LkDatabase::withTransactionDo describes). After a kill or a power failure, the file has the
// changes of an operation completely or not at all.
//
// The file is an SQLite database with these tables:
//
//   documents                   a row for each document, also for a deleted one
//     docId, docType            its id and type (documents/Document.h)
//     changeCounter             the number of its last write
//     serverBaseValue           the service's last value; NULL if there is none
//     localOverlay              the local overlay
//     lockCount, embargoedServerValue     unused: always 0 and NULL
//   localState                  a row for each value of the local state
//     name, dataType, value     HxSQLiteUtils.h describes the last two
//   schemaVersion               one row
//     currentVersion, backwardCompatibleToVersion      this format, and the oldest version of the
//                               software that can read it
//
// The service's value and the local overlay are tables, encoded as util/brisko.h describes. When a
// user gives a photo a caption while the device is offline, the photo's row changes like this:
//
//   changeCounter      207                                     229
//   serverBaseValue    {captureDate = "2026-10-11T10:05:59",   the same
//                       width = 720, ...}
//   localOverlay       {_localOnly = {...},                    {_localOnly = {...},
//                       _zuMetadataUploadStatus = "uploaded"}   caption = "Autumn"}
//
// Once the service sends a value that has the caption, one transaction stores this value and
// removes the edit.
//
// The change counter itself isn't stored: it continues after the highest number in `documents`.
// `PRAGMA user_version` belongs to FileLineage.h. While the store is open, nobody else can read the
// file. After a kill, the last transactions are in the file `database-wal` beside it: to copy the
// documents, copy both files.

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
  /// Opens the documents of a catalog or a user, given an id of 32 hexadecimal digits. An id that
  /// begins with ":memory:" or ":temp:" creates a database for this store alone, which is deleted
  /// with it.
  explicit ZuDocStoreImp(std::string_view storeId);

  // Documents.

  /// Returns two values: the document, with `_docId`, `_docType` and `_changeCounter`, and its
  /// local overlay. A missing document has only `_docId` and `_docType`. With `separateValues`, the
  /// first value is the service's last value, without the overlay; absent if there is none. A
  /// document of another type is treated as missing.
  Values docValue(std::string_view docType, std::string_view docId, bool separateValues = false);
  /// Merges `overlay` into the local overlays of all documents in `docIds`, or of none if that
  /// fails. Missing documents are created with the type `docType`. Raises an Error if a stored
  /// document has another type. With `addRevTimestamp` the documents also get the time as
  /// `changedAtTime` and this device's name as `changedOnDevice`. With `onlyWhile`, such as {field
  /// = "_localOnly/preview/md5", value = "0f3a..."}, documents in which that field has another
  /// value are left alone.
  void applyOverlay(const Table& args);
  /// Carries out a list of edits, each as for `applyOverlay`: all or none.
  void applyOverlays(const Table& edits);
  /// Stores the service's new value. An unchanged value only removes edits that would change
  /// nothing on the service.
  ///
  /// `clearsLocalOverlay` is for documents whose edits are sent before they are stored here, such
  /// as a user's settings. Then a new value discards all edits. An unchanged one discards none,
  /// because it may have been requested before the service got them.
  void setServerValue(std::string_view docType, std::string_view docId, const Table& serverValue,
                      bool clearsLocalOverlay = false);
  /// Stores the service's values of several documents, each {docType = ..., docId = ..., value =
  /// ...}. An album or a share is fetched again right after its upload; its entry then also has
  /// `accepted`, the sent fields with their values, and only later edits stay. Otherwise a field
  /// that the service ignores or keeps in another form would be sent for ever. Returns a list of
  /// the documents that can't be stored because of their content, each {docId = ..., error = ...}.
  /// All others are stored in one transaction.
  Table setServerValues(const Table& documents);
  /// Resolves a conflict: "local" keeps the edits, to be sent to the service; "server" discards
  /// them. Merges `overlay` into the local overlay in the same write. Raises an Error unless the
  /// document is in conflict and still has this change counter.
  void resolveConflict(std::string_view docType, std::string_view docId, int64_t changeCounter,
                       std::string_view resolveWith, const Table& overlay = {});

  /// The change number that the next write will get; 1 for a new store.
  int64_t docChangeCounter() { return database_->getChangeCounter(); }
  Behavior<int64_t> addDocChangeCounterRequest() { return currentChangeCounterB_->relayB(); }
  /// For the store's index; see FileLineage.h.
  FileLineage& lineage() noexcept { return lineage_; }
  /// Returns a page of the documents written since a given number; see PageRequest.h.
  Table changedDocs(const Table& args);

  // Local state: named values that belong to this device alone. A value that was never set is
  // absent.

  Value localState(std::string_view name);
  Behavior<Value> localStateB(const std::string& name);
  void setLocalState(const std::string& name, const Value& value);

  /// Returns the path of a store's file; false for a store without a file.
  static Value fileOf(std::string_view storeId);
  void PERF_collectQueryPerformanceStats() { database_->PERF_collectQueryPerformanceStats(); }
  void PERF_dumpQueryPerformanceStats() { database_->PERF_dumpQueryPerformanceStats(); }
  /// The latest conflicts as a section for the diagnostic log; std::nullopt if there were none
  /// since the store opened.
  std::optional<LogSection> sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "ZuDocStoreImp"; }
  std::string toText() const override { return "ZuDocStoreImp( " + database_->path() + " )"; }

 private:
  struct Row {
    std::string docType;
    int64_t changeCounter;
    Value serverValue;  // absent until the service has sent one
    Value localOverlay;
    /// Returns the document as readers get it: the service's value with the overlay applied.
    Table document(std::string_view docId) const;
  };
  static Row readRow(const HxSQLiteStatement& row);
  /// Finds a stored document. Raises an Error if it has another type than `docType`.
  std::optional<Row> findRow(std::string_view docId, std::optional<std::string_view> docType = {});
  void insert(std::string_view docId, std::string_view docType, const Value& serverValue,
              const Table& localOverlay);

  /// An edit whose arguments have been checked.
  struct Edit {
    Table docIds;
    Table overlay;
    std::optional<std::string> docType = {};
    std::optional<FieldPath> condition = {};
    Value expected = {};  // the value that the field at `condition` must have
  };
  static Edit parseEdit(const Table& args);
  void applyEdit(const Edit& edit);
  enum class Edits : uint8_t { keep, discard };
  void mergeInto(std::string_view docId, std::optional<std::string_view> docType,
                 const Table& overlay, Edits edits);
  // Both return an entry for the log of conflicts if the document was or is in conflict; else an
  // absent value.
  Value putServerValue(std::string_view docType, std::string_view docId, const Table& serverValue,
                       bool clearsLocalOverlay, const Value& accepted = {});
  Value rebase(std::string_view docType, std::string_view docId, const Row& stored,
               const Table& serverValue, bool clearsLocalOverlay, const Value& accepted);

  void logConflict(const Value& entry);

  /// If the app's folders have moved since the store was opened last, corrects the paths in its
  /// documents; see MovedOriginals.h.
  void correctPaths(std::string_view storeId);

  /// Runs the work in a transaction, then notifies the watchers.
  void change(const std::function<void()>& work);

  Ref<LkDatabase> database_;
  FileLineage lineage_{*database_};
  Variable<int64_t> currentChangeCounterB_{1};
  WeakRegistry<std::string, VariableNode> localStateBehaviors_;
  std::deque<Value> conflictDetectedLog_;  // the oldest first
};

}  // namespace talvo
