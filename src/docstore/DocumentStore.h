#pragma once

// The documents of a catalog, or a user's cached ones, in whichever kind of store keeps them. This
// is the overlay store, unless the app has chosen the slot store for all documents (the capability
// "ZuDocStore.disable"). DocStoreKind.h describes the difference.
//
//   DocumentStore::Opened opened = DocumentStore::open(catalogId);
//   opened.store->editP("album", id, {{"name", "Norway"}});
//   Behavior name = opened.store->fieldValueB("album", id, "name");
//
// A write is carried out even if its promise is dropped or the client is closed. A read starts only
// when somebody waits for its result; so does the resolution of a conflict. Behaviours end when the
// client is closed. If the store refuses a request or the disk fails, the result is an error
// outcome with a message.
//
// Ids of documents have 32 hexadecimal digits. An edit can't create a document with any other id,
// because the service wouldn't accept it.
//
// ZuDocStoreImp.h describes the operations in detail, and LocalOverlay.h the format of an overlay.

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
    /// The slot store behind `store`; null for an overlay store. A file that calls `open` has to
    /// include docstore/slots/HxDocStore.h.
    Ref<HxDocStore> slots;
    /// Closes both stores.
    void close() const;
  };
  /// Opens the store of a catalog or a user, which the caller has to close. Raises an Error if
  /// `storeId` is no id.
  static Opened open(std::string_view storeId);

  virtual const std::string& catalogId() const noexcept = 0;

  // Documents. A missing document is read as one that has only `_docId` and `_docType`. A deleted
  // document has `_deleted`.

  /// Reads two values: the document with its local edits, and its local overlay. With the option
  /// `separateValues`, the first one is the service's last value, without the edits; absent if
  /// there is none.
  virtual Promise<Value, Value> docValueOnceP(std::string_view docType, std::string_view docId,
                                              const Table& options = {}) = 0;
  /// Follows the document. The second value is true when the document appears, also at the first
  /// reading; otherwise it is absent. The behaviour has no value until the document has been read.
  /// After an error the document is read again every few seconds.
  virtual Behavior<Table, std::optional<bool>> docValueB(std::string_view docType,
                                                         std::string_view docId) = 0;
  /// Follows one field of a document (see FieldPath.h). The second value is true at first, false
  /// after any change of the document, and true again if a missing document appears. All behaviours
  /// of the same field share it. There is no value while the document is missing.
  Behavior<Value, bool> fieldValueB(std::string_view docType, std::string_view docId,
                                    std::string_view fieldPath);
  /// Follows one field like `fieldValueB`, but without the second value.
  Behavior<Value> fieldB(std::string_view docType, std::string_view docId,
                         std::string_view fieldPath) {
    return fieldValueB(docType, docId, fieldPath)->mapB([](Value value) { return value; });
  }
  /// Stores the value that the service now has for a document; see ZuDocStoreImp::setServerValue.
  /// Its `clearsLocalOverlay` is the option `clearLocalOverlay` here.
  virtual Running<void> setServerValueP(std::string_view docType, std::string_view docId,
                                        const Table& value, const Table& options = {}) = 0;
  /// Stores the service's values of several documents; see ZuDocStoreImp::setServerValues.
  virtual Running<Table> setServerValuesP(const Table& documents) = 0;
  /// Edits documents. `args` has an `overlay`, the `docType`, and either a `docId` or a list
  /// `docIds`. Merges the overlay into each of these documents, and creates missing ones. Raises an
  /// Error if one of these arguments is missing or has the wrong type. Fails if the id of a new
  /// document is malformed, or if a stored document has another type. ZuDocStoreImp.h describes
  /// further arguments.
  virtual Running<void> applyOverlayToDocumentP(const Table& args) = 0;
  /// Merges an overlay into one document, as `applyOverlayToDocumentP` does.
  Running<void> editP(std::string_view docType, std::string_view docId, const Table& overlay) {
    return applyOverlayToDocumentP({{"docType", docType}, {"docId", docId}, {"overlay", overlay}});
  }
  /// Carries out a list of edits, each as for `applyOverlayToDocumentP`: all or none. This is much
  /// faster than one by one.
  virtual Running<void> applyOverlaysP(const Table& edits) = 0;
  /// Resolves a conflict: `resolveWith` is "local" to keep the local edits, or "server" to discard
  /// them. Merges `overlay` into the document in the same write. Fails if the document isn't in
  /// conflict, or has another change counter. A slot store raises an Error.
  virtual Promise<void> resolveConflictP(std::string_view docType, std::string_view docId,
                                         int64_t changeCounter, std::string_view resolveWith,
                                         const Table& overlay = {}) = 0;

  // The change counter is the number that the next write will take. `changedDocsP` lists what was
  // written since a given number; see PageRequest.h.

  /// Follows the change counter. In an overlay store, at least a quarter of a second lies between
  /// two updates.
  virtual Behavior<int64_t> docChangeCounterB() = 0;
  virtual Promise<int64_t> docChangeCounterP() = 0;
  virtual Promise<Table> changedDocsP(const Table& args) = 0;

  // Local state: named values that belong to this device alone. After an error `localStateB` reads
  // its value again every few seconds.

  virtual Promise<Value> localStateP(std::string_view name) = 0;
  virtual Behavior<Value> localStateB(std::string_view name) = 0;
  virtual Running<void> setLocalStateP(std::string_view name, const Value& value) = 0;

  /// Returns the cache for the catalog's previews. The first call opens it. It closes with this
  /// store.
  Ref<LkDataCache> dataCache();
  /// Stops sharing the store with new clients: they get it opened anew, once all present clients
  /// have closed.
  virtual void retire() = 0;
  /// Closes the store for all of its clients, once somebody waits for the promise. Resolves with
  /// the path of the store's file, or false if it has none. Returns a null promise if this client
  /// is closed. A slot store raises an Error.
  virtual Promise<Value> halt() = 0;

 protected:
  void beginClosing() override;
  /// Returns the ids of the documents that an edit is for. Raises an Error if the edit lacks an
  /// argument that `applyOverlayToDocumentP` requires.
  static Table docIdsOf(const Table& edit);
  /// Returns the next values of `docValueB` when `before` changes to `document`.
  static Packed nextValues(const Value& before, const Value& document);

 private:
  WeakRegistry<std::string, BehaviorNode> fields_;  // by type, id and path
  Ref<LkDataCache> dataCache_;
};

}  // namespace talvo
