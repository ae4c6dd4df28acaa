#pragma once

// A slot store, for any thread: documents by id and slot, kept by a worker of their own. All
// handles of one store, on whatever threads, reach the same worker. Only an app that has chosen the
// other way to sync keeps its documents here (DocStoreKind.h).
//
//   auto store = HxDocStore::ofCatalog(catalogId);
//   store->setDocValueP({{"_id", id}, {"_slot", "main"}, {"title", "Norway"}});
//   Behavior<Value> title = store->fieldValueB(id, "title");
//
// A write is carried out from the call on, also when its promise is dropped or the handle closes.
// Reading begins when somebody wants the result; behaviours end when the handle is closed. What the
// worker refuses, or the disk, is an error outcome with a message. DocumentFormat.h says what a
// document is, HxDocStoreImp.h what the operations do.

#include <deque>

#include "core/LkLogging.h"
#include "core/WeakCache.h"
#include "runtime/diagnostics/HxDiagnosticLog.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

class HxDocStore final : public Closeable {
 public:
  /// The documents of a catalog on this device. Raises an Error for an id that isn't 32 digits from
  /// 0 to 9 and a to f, so any text from outside may be given.
  static Ref<HxDocStore> ofCatalog(std::string_view catalogId);
  /// The database at a path that the app itself has chosen, such as another store's `path()`. Each
  /// ":memory:" or ":temp:" is a new store, which goes with its last handle.
  static Ref<HxDocStore> atPath(std::string_view path);

  // Reading. A behaviour is unknown until its first value has come.

  Promise<Table> docValueP(std::string_view docId, std::string_view slot = "main");
  /// Up to 50 documents of a slot, by their ids. One whose fields are damaged has no
  /// `_changeCounter`, and only the device's notes.
  Promise<Table> docValuesP(const Table& docIds, std::string_view slot = "main");
  /// After an error the document is read again every few seconds.
  Behavior<Table> docValueB(std::string_view docId, std::string_view slot = "main");
  /// One field of a document; see FieldPath.h.
  Behavior<Value> fieldValueB(std::string_view docId, std::string_view fieldPath,
                              std::string_view slot = "main");
  Promise<int64_t> docChangeCounterP();
  Behavior<int64_t> docChangeCounterB();
  Promise<Table> changedDocsP(const Table& options);
  // For the store's index; see FileLineage.h.
  Promise<int64_t> unseenFromP();
  Promise<void> beginToFollowP();

  // Writing. A text is the hash of the document's body.

  Running<std::string> setDocValueP(const Table& document);
  Running<void> bulkSetDocValueP(const Table& documents);
  Running<std::string> applyOverlayP(const Table& overlay);
  Running<void> applyOverlaysP(const Table& edits);
  Running<std::string> copySlotToSlotP(std::string_view docId, std::string_view fromSlot,
                                       std::string_view toSlot);
  /// With a change counter, only while the slot still holds that version.
  Running<void> quietlyDeleteSlotP(std::string_view docId, std::string_view slot,
                                   std::optional<int64_t> changeCounter = {});
  Running<void> quietlyDeleteSlotsP(const Table& slots);

  /// Who opens the store from now on gets it anew, once all handles that it has have closed.
  void retire() { worker_->retire(); }
  /// Has the worker write which lines of scripts it has run (tools/coverage/DumpCoverage.h).
  AnyPromise DEBUG_dumpCoverageP(const std::string& folder);

  /// Names the store across threads.
  const std::string& path() const noexcept { return path_; }
  /// Of the log that all handles of this store share on this thread.
  void setLogLevel(std::string_view level);
  /// The latest writes that failed, if there were any; every diagnostic log gets them.
  std::optional<LogSection> sendDiagnosticLogData() const;

  std::string_view className() const noexcept override { return "HxDocStore"; }
  std::string toText() const override { return "HxDocStore( " + path_ + " )"; }

  /// Only the two operations above make one: they say what a path may be.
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
  /// Keeps what goes wrong for the diagnostic log.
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
