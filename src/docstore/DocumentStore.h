#pragma once

// The documents of a catalog, or a user's cached ones, whichever kind of store keeps them: the
// overlay store, unless the app has chosen the slot store for all of them (the capability
// "ZuDocStore.disable"). DocStoreKind.h has the difference.
//
//   DocumentStore::Opened opened = DocumentStore::open(catalogId);
//   opened.store->applyOverlayToDocumentP(
//       {{"docType", "album"}, {"docId", id}, {"overlay", Table{{"name", "Norway"}}}});
//   Behavior name = opened.store->fieldValueB("album", id, "name");
//
// A write is carried out from the call on, also when its promise is dropped or the client closes.
// Reading, and resolving a conflict, begin when somebody wants the result; behaviours end when the
// client is closed. What the store refuses, or the disk, is an error outcome with a message.
//
// Ids of documents have 32 hexadecimal digits: no edit makes one that the service wouldn't take.
//
// ZuDocStoreImp.h says more of what the operations do, and LocalOverlay.h what an overlay can say.

#include "core/WeakRegistry.h"
#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"
#include "runtime/cache/LkDataCache.h"

namespace talvo {

class HxDocStore;

class DocumentStore : public Closeable {
 public:
  struct Opened {
    Ref<DocumentStore> store;
    /// The slot store under it; null for an overlay store. Who opens stores includes its header.
    Ref<HxDocStore> slots;
  };
  /// The id is that of a catalog or a user. Raises an Error for any other text. Whoever opens them
  /// closes both.
  static Opened open(std::string_view storeId);

  virtual const std::string& catalogId() const noexcept = 0;

  // Documents. The options are `separateValues` to read and `clearLocalOverlay` to write.

  /// The document and its local overlay.
  virtual Promise<Value, Value> docValueOnceP(std::string_view docType, std::string_view docId,
                                              const Table& options = {}) = 0;
  /// The document; and behind it true when it is the first that isn't empty. It has no value until
  /// the first one has come. After an error it is read again every few seconds.
  virtual Behavior<Table, std::optional<bool>> docValueB(std::string_view docType,
                                                         std::string_view docId) = 0;
  /// One field of a document (see FieldPath.h), and whether it is the first value. It has no value
  /// as long as the document is empty.
  Behavior<Value, bool> fieldValueB(std::string_view docType, std::string_view docId,
                                    std::string_view fieldPath);
  /// Keeps what the service has now.
  virtual Running<void> setServerValueP(std::string_view docType, std::string_view docId,
                                        const Table& value, const Table& options = {}) = 0;
  /// The same for a list of documents, each {docType = ..., docId = ..., value = ...}, in one go.
  /// Where this follows an upload, `taken` has the fields that the service has accepted: only what
  /// was edited since is left, also when the service ignores a field or keeps it in another form,
  /// which would else be sent for ever. Gives a list of those that the store refuses for what they
  /// hold, each {docId = ..., error = ...}.
  virtual Running<Table> setServerValuesP(const Table& documents) = 0;
  /// Edits the document `docId`, or all of `docIds`, by an `overlay`. Raises an Error for arguments
  /// that make no sense.
  virtual Running<void> applyOverlayToDocumentP(const Table& args) = 0;
  /// Carries out a list of up to 1000 such edits, all or none; together they take a fraction of the
  /// time.
  virtual Running<void> applyOverlaysP(const Table& edits) = 0;
  /// Ends a conflict with "local" or "server", if the document still has that number, and carries
  /// out an edit in the same write.
  virtual Promise<void> resolveConflictP(std::string_view docType, std::string_view docId,
                                         int64_t changeCounter, std::string_view resolveWith,
                                         const Table& overlay = {}) = 0;

  // The number that the next write will take, and what was written since some number.

  /// Follows the counter in steps of a quarter of a second at least.
  virtual Behavior<int64_t> docChangeCounterB() = 0;
  virtual Promise<int64_t> docChangeCounterP() = 0;
  virtual Promise<Table> changedDocsP(const Table& args) = 0;

  // Values of the device's own, by name. After an error a watched one is read again, too.

  virtual Promise<Value> localStateP(std::string_view name) = 0;
  virtual Behavior<Value> localStateB(std::string_view name) = 0;
  virtual Running<void> setLocalStateP(std::string_view name, const Value& value) = 0;

  /// The catalog's previews.
  Ref<LkDataCache> dataCache();
  /// Who opens the store from now on gets it anew, once all clients that it has have closed.
  virtual void retire() = 0;
  /// Closes the store for all of its clients, and gives the path of its file, or false when it has
  /// none. Null when this client has closed.
  virtual Promise<Value> halt() = 0;

 protected:
  void beginClosing() override;
  /// The ids of the documents that an edit is for. Raises an Error where it lacks something.
  static Table docIdsOf(const Table& edit);
  /// What a behaviour of a document becomes.
  static Packed announced(const Value& before, const Value& document);

 private:
  WeakRegistry<std::string, BehaviorNode> fields_;  // by type, id and path
  Ref<LkDataCache> dataCache_;
};

}  // namespace talvo
