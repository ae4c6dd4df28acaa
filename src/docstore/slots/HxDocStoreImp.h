#pragma once

// The worker's side of a slot store: it owns the database and does the work, one request at a time.
// Other threads reach it through HxDocStore.
//
// Each document is stored under an id and a slot; DocumentFormat.h describes its format. Every
// write that changes something takes the next number of the store's change counter. So whoever
// remembers a number can ask for everything that has changed since.
//
// When an operation returns, its changes are on the disk; only then are watchers notified. Every
// failure is thrown, and has changed nothing.

#include "core/HxCloseSupport.h"
#include "database/LkDatabase.h"
#include "docstore/FileLineage.h"
#include "docstore/slots/DocumentFormat.h"
#include "reactive/LkWeakEventTable.h"

namespace talvo {

class HxDocStoreImp final : public Closeable {
 public:
  /// Opens a database file; creates the file and its folder if they are missing. A path that begins
  /// with ":memory:" or ":temp:" creates a database for this store alone, which is deleted with it.
  explicit HxDocStoreImp(std::string_view path);

  /// Returns the document, with `_changeCounter` and `_hash`. A writer can hand these two back, so
  /// as not to overwrite a newer version. For an empty slot the document is marked {_empty = true}.
  Table docValue(std::string_view docId, std::string_view slot = "main");
  Behavior<Table> docValueB(std::string_view docId, std::string_view slot = "main");

  // Writing. A text that is returned is the hash of the document's body.

  /// Replaces the whole document, or creates it. Raises an Error if the given document has a
  /// `_hash` or `_changeCounter`, and the stored one has another. Returns the hash of the new body.
  std::string setDocValue(const Table& document);
  /// Applies an overlay (HxTableMerge.h) to the document with the overlay's `_id` and `_slot`.
  /// Returns the hash of the document's new body.
  std::string applyOverlay(const Table& overlay);
  /// Applies a list of overlays, each {overlay = ...}: all or none. With `onlyWhile` beside the
  /// overlay, such as {field = "_localOnly/preview/md5", value = "0f3a..."}, a document in which
  /// that field has another value is left alone. A deleted document stays deleted; only its notes
  /// can change. The deletion of a missing document has no effect. Raises an Error if the overlay's
  /// `type` isn't the document's, and if a new document with a `type` has an id that isn't 32
  /// hexadecimal digits.
  void applyOverlays(const Table& edits);
  /// Copies a document to another slot. Raises an Error if there is no document in `fromSlot`.
  std::string copySlotToSlot(std::string_view docId, std::string_view fromSlot,
                             std::string_view toSlot);
  /// Writes several documents like `setDocValue`, in one transaction: all or none. Raises an Error
  /// for more than 100.
  void bulkSetDocValue(const Table& documents);
  /// Empties a slot other than "main" without taking a number of the change counter, so that
  /// `changedDocs` doesn't report it. With a change counter, does nothing unless the slot still has
  /// that version.
  void quietlyDeleteSlot(std::string_view docId, std::string_view slot,
                         std::optional<int64_t> changeCounter = {});
  /// Empties several slots like `quietlyDeleteSlot`, each {_id = ..., _slot = ..., _changeCounter =
  /// ...}, in one transaction.
  void quietlyDeleteSlots(const Table& slots);

  /// The change number of the last write; 0 for a new store.
  int64_t docChangeCounter() { return database_->getChangeCounter() - 1; }
  Behavior<int64_t> docChangeCounterB() { return docChangeCounterB_->relayB(); }
  /// For the store's index; see FileLineage.h.
  FileLineage& lineage() noexcept { return lineage_; }
  /// Returns a page of the documents written since a given number; see PageRequest.h. The further
  /// option `slot` reads only the documents of this slot; otherwise those of all slots are read.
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
  /// Returns the document with one edit of `applyOverlays` applied; std::nullopt if the edit has to
  /// leave it alone.
  std::optional<Table> edited(const Table& edit);
  void write(const char* operation, const DocumentFormat::Prepared& document);
  void putRow(std::string_view docId, std::string_view slot, const std::optional<Row>& old,
              std::string_view bodyHash, std::string_view annotationHash);
  void deleteUnusedContent(const Row& old);
  void keepChangeCounter();

  /// Runs the work in a transaction, then notifies the watchers.
  void change(const std::function<void()>& work);
  void notifyWatchers();

  std::string path_;
  Ref<LkDatabase> database_;
  FileLineage lineage_{*database_};
  Variable<int64_t> docChangeCounterB_{0};
  Ref<LkWeakEventTable> watched_;
  std::vector<std::pair<std::string, std::string>> changed_;  // in the current transaction
};

}  // namespace talvo
