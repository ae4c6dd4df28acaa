#pragma once

// Opens a catalog, which is one library of photos, for the user who is signed in:
//
//   auto catalog = make<ZuCatalogService>(catalogId, user);  // a screen's own handle
//   ZuCatAlbums::createAlbumP(*catalog, "Norway");
//   catalog->close();
//
// The functions that work with a catalog are in modules: albums, comments, selection and so on.
// Each module can keep state of its own for each catalog (core/WithStates.h).
//
// Functions take a `Catalog&`, coroutines too, since they keep it alive while they run. Objects and
// callbacks that use the catalog later hold a `Ref<Catalog>`, which doesn't keep it open; functions
// that mainly create such callbacks, as for a screen's model, take a `const Ref<Catalog>&`. Only a
// callback that is in the catalog's own state, or that can still be called when the catalog has
// closed, captures just the store, user or id that it needs, or `&catalog` if it is attached to it.
//
// All handles of a thread share one catalog object. It closes when the last handle has been closed
// or dropped, or when the user signs out.

#include "accounts/ZuUser.h"
#include "indexstore/HxIndexStore.h"

namespace talvo {

class ZuCatalogServiceImp final : public WithStates<ZuCatalogServiceImp> {
 public:
  /// Opens a catalog object that handles don't share, and that takes no part in the sync. The
  /// caller has to close it. Raises an Error for an invalid id, or if the user isn't signed in.
  static Ref<ZuCatalogServiceImp> openDirectly(std::string_view catalogId, const Ref<ZuUser>& user);
  /// Whether handles share this object.
  bool isShared() const noexcept { return mode_ == Mode::shared; }

  const std::string& getCatalogId() const noexcept { return catalogId_; }
  ZuUser& zuUser() const noexcept { return *user_; }
  const std::string& zuUserId() const noexcept { return user_->id(); }

  /// The catalog's documents.
  DocumentStore& docStore() const noexcept { return *documents_.store; }
  /// The slot store, if the catalog's documents are kept there; null if they are in the overlay
  /// store.
  HxDocStore* docStoreHx() const noexcept { return documents_.slots.get(); }
  /// The index of the documents; see ZuCatalogIndexDefinitions.h.
  HxIndexStore& indexStore() const noexcept { return *index_; }
  Behavior<int64_t> sizeOfIndexQueueB() const { return index_->sizeOfIndexQueueB(); }

  Behavior<Value> nameB();

  /// The folder for originals that only this device may have.
  const std::string& originalsFolderDocuments() const noexcept { return originalsInDocuments_; }
  /// The folder for originals that may be purged, because the service has them.
  const std::string& originalsFolderCaches() const noexcept { return originalsInCaches_; }

  // State that modules share with each other.

  /// True as soon as the deletion of the catalog's data on this device has begun.
  Behavior<bool> hasBeenDeletedB() const { return hasBeenDeleted_->relayB(); }
  /// Sets `hasBeenDeletedB`, also for the object that this thread's handles share.
  void setHasBeenDeleted();
  /// The error code of the last response with status 403; false after a request that succeeded.
  const Variable<Value>& accessErrorB() const noexcept { return accessError_; }
  /// The address of a newer version of the app, if the service demands one; else absent.
  const Behavior<Value>& storeLinkB() const noexcept { return storeLink_; }
  /// Whether this device has to download all originals. Absent until the sync worker has answered.
  const Behavior<Value>& downloadOriginalsB() const noexcept { return downloadOriginals_; }
  /// Whether the service can be reached, as in HxReachability.
  const Behavior<std::string>& zuHostIsReachableB() const noexcept { return reachability_; }
  /// The last values of `zuHostIsReachableB`, as a list of records of `status` and `time`.
  Table zuHostReachabilityLog() const;
  /// The number of photos that were added through this object.
  int photosAdded() const noexcept { return photosAdded_; }
  void countPhotoAdded() noexcept { photosAdded_++; }

  /// The thread's handle of the sync worker.
  static HxWorkerThread& wompa();

  std::string_view className() const noexcept override { return "ZuCatalogServiceImp"; }

  /// Only called by handles and by `openDirectly`.
  enum class Mode : uint8_t { shared, direct };
  ZuCatalogServiceImp(std::string_view catalogId, const Ref<ZuUser>& user, Mode mode);

 protected:
  void onClose() override;

 private:
  void logReachability(const Value& status);

  const Mode mode_;
  const std::string catalogId_;
  const Ref<ZuUser> user_;
  Behavior<bool> isCurrentUser_;
  const DocumentStore::Opened documents_;
  const Ref<HxIndexStore> index_;
  const std::string originalsInDocuments_;
  const std::string originalsInCaches_;
  Behavior<Value> name_;
  const Variable<bool> hasBeenDeleted_{false};
  const Variable<Value> accessError_{Value(false)};
  Behavior<Value> storeLink_;
  Behavior<Value> downloadOriginals_;
  Behavior<std::string> reachability_;
  std::deque<Value> reachabilityLog_;
  int photosAdded_ = 0;
};

using Catalog = ZuCatalogServiceImp;

class ZuCatalogService final : public Closeable {
 public:
  /// Opens the catalog. Raises an Error for an invalid id, or if the user isn't signed in. If
  /// another user still has the catalog open on this thread, that user's catalog object is closed
  /// first.
  ZuCatalogService(std::string_view catalogId, const Ref<ZuUser>& user);
  ~ZuCatalogService() override;

  Catalog& operator*() const noexcept { return *catalog_; }
  operator Catalog&() const noexcept { return *catalog_; }
  const Ref<Catalog>& shared() const noexcept { return catalog_; }

  std::string_view className() const noexcept override { return "ZuCatalogService"; }

 protected:
  void onClose() override;

 private:
  void releaseCatalog();
  const Ref<Catalog> catalog_;
  bool isReleased_ = false;
};

}  // namespace talvo
