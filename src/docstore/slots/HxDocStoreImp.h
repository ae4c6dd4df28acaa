#pragma once

// The worker's side of a slot store: it owns the database and does the work, one request at a time.
// Other threads reach it through HxDocStore.
//
// Documents lie under an id and a slot (see DocumentFormat.h for what one is). Every write that
// changes something takes the next number of the store's one change counter, so whoever remembers a
// number can ask for all that has changed since.
//
// What was written is on the disk when an operation returns, and only then do watchers hear of it.
// What fails is thrown, and has changed nothing.

#include "core/HxCloseSupport.h"
#include "database/LkDatabase.h"
#include "docstore/FileLineage.h"
#include "docstore/slots/DocumentFormat.h"
#include "reactive/LkWeakEventTable.h"

namespace talvo {

class HxDocStoreImp final : public Closeable {
 public:
  /// A file, which is made with its folder where it is missing; or ":memory:" or ":temp:", whatever
  /// follows, for a database of this store's own that goes with it.
  explicit HxDocStoreImp(std::string_view path);

  /// With `_changeCounter` and `_hash`, also to be handed back in a write that mustn't overwrite
  /// anything newer; {_empty = true} for a slot that holds nothing.
  Table docValue(std::string_view docId, std::string_view slot = "main");
  Behavior<Table> docValueB(std::string_view docId, std::string_view slot = "main");

  // Writing. The first three give the hash of the document's body.

  /// Replaces the whole document.
  std::string setDocValue(const Table& document);
  /// Changes a document by an overlay (HxTableMerge) that also holds its `_id` and `_slot`.
  std::string applyOverlay(const Table& overlay);
  /// Does so for a list of {overlay = ...}, all or none. With `onlyWhile`, such as {field =
  /// "_localOnly/preview/md5", value = "0f3a..."}, a document is left alone in which that field has
  /// another value by now. A document that was deleted stays so, and has only notes to change; one
  /// that isn't here can't be deleted. Raises an Error for another `type` than the document's, and
  /// for a new document with a `type` whose id isn't 32 hexadecimal digits.
  void applyOverlays(const Table& edits);
  std::string copySlotToSlot(std::string_view docId, std::string_view fromSlot,
                             std::string_view toSlot);
  /// Writes at most 100 documents in one transaction: all or none.
  void bulkSetDocValue(const Table& documents);
  /// Empties a slot other than "main" without taking a number, so that no reader of changes sees
  /// it. With a change counter, only while the slot still holds that version.
  void quietlyDeleteSlot(std::string_view docId, std::string_view slot,
                         std::optional<int64_t> changeCounter = {});
  /// Does so for a list of {_id = ..., _slot = ..., _changeCounter = ...}, in one transaction.
  void quietlyDeleteSlots(const Table& slots);

  /// The last number that was taken; 0 for a new store.
  int64_t docChangeCounter() { return database_->getChangeCounter() - 1; }
  Behavior<int64_t> docChangeCounterB() { return docChangeCounterB_->relayB(); }
  /// For the store's index.
  FileLineage& lineage() noexcept { return lineage_; }
  /// A page of the documents written since `fromChangeCounter`, in the order of their numbers, and
  /// under `continueFrom` where the next page begins. Further options: `limit` (at most 50), `docs`
  /// (a list of ids), `slot`, and `idsOnly` (for a page of up to 1000 ids).
  Table changedDocs(const Table& options);

  /// ":memory:", ":temp:" or the file's path.
  const std::string& path() const noexcept { return path_; }
  std::string_view className() const noexcept override { return "HxDocStoreImp"; }
  std::string toText() const override { return "HxDocStoreImp( " + path_ + " )"; }

 private:
  struct Row {
    int64_t id;
    int64_t changeCounter;
    std::string bodyHash;
    std::string annotationHash;
  };
  std::optional<Row> findRow(std::string_view docId, std::string_view slot);
  /// The document as one of `applyOverlays` leaves it; nothing when that isn't for it.
  std::optional<Table> edited(const Table& edit);
  void write(const char* operation, const DocumentFormat::Prepared& document);
  void putRow(std::string_view docId, std::string_view slot, const std::optional<Row>& old,
              std::string_view bodyHash, std::string_view annotationHash);
  void collectContent(const Row& old);
  void keepChangeCounter();

  /// Runs the work in a transaction, then tells the watchers.
  void change(const std::function<void()>& work);
  void tellWatchers();

  std::string path_;
  Ref<LkDatabase> database_;
  FileLineage lineage_{*database_};
  Variable<int64_t> docChangeCounterB_{0};
  Ref<LkWeakEventTable> watched_;
  std::vector<std::pair<std::string, std::string>> changed_;  // in the current transaction
};

}  // namespace talvo
