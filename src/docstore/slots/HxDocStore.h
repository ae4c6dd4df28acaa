#pragma once

// A slot store, for use on any thread. It keeps documents by id and slot. A worker thread of its
// own does the work; all handles of one store reach the same worker. Only an app that has chosen
// the other way to sync keeps its documents here (DocStoreKind.h).
//
//   auto store = HxDocStore::ofCatalog(catalogId);
//   store->setDocValueP({{"_id", id}, {"_slot", "main"}, {"title", "Norway"}});
//   Behavior<Value> title = store->fieldValueB(id, "title");
//
// A write is carried out even if its promise is dropped or the handle is closed. A read starts only
// when somebody waits for its result. Behaviours end when the handle is closed. If the worker
// refuses a request or the disk fails, the result is an error outcome with a message.
// DocumentFormat.h describes documents, and HxDocStoreImp.h the operations.

#include <deque>

#include "core/LkLogging.h"
#include "core/WeakCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxDocStore final : public Closeable {
 public:
  /// Opens the documents of a catalog on this device. Raises an Error for an id that isn't 32
  /// digits from 0 to 9 and a to f, so a text from outside may be passed.
  static Ref<HxDocStore> ofCatalog(std::string_view catalogId);
  /// Opens the database at a path that the app itself has chosen, such as another store's `path()`.
  /// ":memory:" and ":temp:" each create a new store, which is deleted with its last handle.
  static Ref<HxDocStore> atPath(std::string_view path);

  // Reading. A behaviour has the unknown value until its first value has arrived.

  Promise<Table> docValueP(std::string_view docId, std::string_view slot = "main");
  /// Reads documents of a slot and returns them by id. More than 50 ids are an error. A missing
  /// document is marked {_empty = true}. A document whose fields are damaged has no
  /// `_changeCounter`, and only the device's notes.
  Promise<Table> docValuesP(const Table& docIds, std::string_view slot = "main");
  /// Follows a document. After an error it is read again every few seconds.
  Behavior<Table> docValueB(std::string_view docId, std::string_view slot = "main");
  /// Follows one field of a document; see FieldPath.h.
  Behavior<Value> fieldValueB(std::string_view docId, std::string_view fieldPath,
                              std::string_view slot = "main");
  Promise<int64_t> docChangeCounterP();
  Behavior<int64_t> docChangeCounterB();
  Promise<Table> changedDocsP(const Table& options);
  // For the store's index, which follows all changes; see FileLineage.h.
  Promise<int64_t> unseenFromP();
  Promise<void> beginToFollowP();

  // Writing. A text that is returned is the hash of the document's body.

  Running<std::string> setDocValueP(const Table& document);
  Running<void> bulkSetDocValueP(const Table& documents);
  Running<std::string> applyOverlayP(const Table& overlay);
  Running<void> applyOverlaysP(const Table& edits);
  Running<std::string> copySlotToSlotP(std::string_view docId, std::string_view fromSlot,
                                       std::string_view toSlot);
  /// Empties a slot other than "main". With a change counter, does nothing unless the slot still
  /// has that version.
  Running<void> quietlyDeleteSlotP(std::string_view docId, std::string_view slot,
                                   std::optional<int64_t> changeCounter = {});
  Running<void> quietlyDeleteSlotsP(const Table& slots);

  /// Stops sharing the store with new handles: they get it opened anew, once all present handles
  /// have closed.
  void retire() { worker_->retire(); }
  /// Makes the worker write down which lines of scripts it has run (tools/coverage/DumpCoverage.h).
  AnyPromise DEBUG_dumpCoverageP(const std::string& folder);

  /// The path of the database. With this path, `atPath` opens the same store on any thread.
  const std::string& path() const noexcept { return path_; }
  /// Sets the level of the log that all handles of this store share on this thread.
  void setLogLevel(std::string_view level);
  /// The latest failures of `setDocValueP` and `bulkSetDocValueP` as a section for the diagnostic
  /// log; std::nullopt if there were none.
  std::optional<LogSection> sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "HxDocStore"; }
  std::string toText() const override { return "HxDocStore( " + path_ + " )"; }

  /// Lets only `ofCatalog` and `atPath` call the constructor, because they check the path.
  class Key {
    friend class HxDocStore;
    Key() = default;
  };
  HxDocStore(Key, std::string path);

 protected:
  void onClose() override;

 private:
  template <class R>
  AnswerAs<R> requestP(const char* operation, Asked<R> message);
  /// Returns a callback that records failures of the operation for the diagnostic log.
  std::function<void(const Outcome&)> recorder(const char* operation);

  std::string path_;
  Log& log_;
  Ref<HxWorkerThread> worker_;
  Behavior<int64_t> docChangeCounterB_;
  WeakCache<Behavior<Table>> documents_;
  WeakCache<Behavior<Value>> fields_;
  std::map<std::string, std::deque<Value>> recentErrors_;  // by operation, the oldest first
};

}  // namespace talvo
