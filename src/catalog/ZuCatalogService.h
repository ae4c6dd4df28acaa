#pragma once

// A catalog, which is one library of photos, as one signed-in user works with it:
//
//   auto catalog = make<ZuCatalogService>(catalogId, user);  // a screen's own handle
//   ZuCatAlbums::createAlbumP(*catalog, "Norway");
//   catalog->close();
//
// What can be done with a catalog are modules of functions that take it first: albums, comments,
// selection and so on, each with a state of its own for each catalog (core/WithStates.h). They take
// a `Catalog&`, to which a handle converts; who keeps the catalog holds a `Ref<Catalog>`.
//
// The handles of a thread share one catalog; it closes with the last of them, whether that is
// closed or dropped, and when its user signs out.

#include "accounts/ZuUser.h"
#include "indexstore/HxIndexStore.h"

namespace talvo {

class ZuCatalogServiceImp final : public WithStates<ZuCatalogServiceImp> {
 public:
  /// For who needs a catalog without taking part in its sync, and closes it: the handles don't
  /// share this one. Raises an Error for an id that isn't one, and for a user who isn't signed in.
  static Ref<ZuCatalogServiceImp> openDirectly(std::string_view catalogId, const Ref<ZuUser>& user);
  /// From now on it stays open until its handles close, also when its user signs out: for what
  /// would be lost otherwise.
  void outliveSignOut() noexcept { outlivesSignOut_ = true; }
  /// Whether handles share it.
  bool isShared() const noexcept { return mode_ == Mode::shared; }

  const std::string& getCatalogId() const noexcept { return catalogId_; }
  ZuUser& zuUser() const noexcept { return *user_; }
  const std::string& zuUserId() const noexcept { return user_->id(); }

  /// The catalog's documents.
  DocumentStore& docStore() const noexcept { return *documents_.store; }
  /// The slot store that keeps them; null where the overlay store does.
  HxDocStore* docStoreHx() const noexcept { return documents_.slots.get(); }
  /// Tables over the documents; see ZuCatalogIndexDefinitions.h.
  HxIndexStore& indexStore() const noexcept { return *index_; }
  Behavior<int64_t> sizeOfIndexQueueB() const { return index_->sizeOfIndexQueueB(); }

  Behavior<Value> nameB();

  /// Where originals lie that only this device has, and those that may be purged.
  const std::string& originalsFolderDocuments() const noexcept { return originalsInDocuments_; }
  const std::string& originalsFolderCaches() const noexcept { return originalsInCaches_; }

  // What modules tell one another of the catalog.

  /// True once its data on this device has been deleted.
  const Variable<bool>& hasBeenDeletedB() const noexcept { return hasBeenDeleted_; }
  /// The code of the service's last refusal (status 403); false after a request that succeeded.
  const Variable<Value>& accessErrorB() const noexcept { return accessError_; }
  /// Where the service said that a newer app is to be had; else absent.
  const Behavior<Value>& storeLinkB() const noexcept { return storeLink_; }
  /// Whether all originals are to be downloaded; unknown at first.
  const Behavior<Value>& downloadOriginalsB() const noexcept { return downloadOriginals_; }
  /// The way to the service, as HxReachability tells it, and what it was lately: a list of records
  /// of `status` and `time`.
  const AnyBehavior& zuHostIsReachableB() const noexcept { return reachability_; }
  Table zuHostReachabilityLog() const;
  /// How many photos have been added through this.
  int photosAdded() const noexcept { return photosAdded_; }
  void countPhotoAdded() noexcept { photosAdded_++; }

  /// The thread's handle of the sync worker.
  static HxWorkerThread& wompa();

  std::string_view className() const noexcept override { return "ZuCatalogServiceImp"; }

  /// For handles and `openDirectly`.
  enum class Mode : uint8_t { shared, direct };
  ZuCatalogServiceImp(std::string_view catalogId, const Ref<ZuUser>& user, Mode mode);

 protected:
  void onClose() override;

 private:
  void noteReachability(const Value& status);

  const Mode mode_;
  bool outlivesSignOut_ = false;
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
  AnyBehavior reachability_;
  std::deque<Value> reachabilityLog_;
  int photosAdded_ = 0;
};

using Catalog = ZuCatalogServiceImp;

class ZuCatalogService final : public Closeable {
 public:
  /// Raises an Error for an id that isn't one, and for a user who isn't signed in. A catalog that
  /// is open for another user closes.
  ZuCatalogService(std::string_view catalogId, const Ref<ZuUser>& user);
  ~ZuCatalogService() override;

  Catalog& operator*() const noexcept { return *catalog_; }
  operator Catalog&() const noexcept { return *catalog_; }
  const Ref<Catalog>& shared() const noexcept { return catalog_; }

  std::string_view className() const noexcept override { return "ZuCatalogService"; }

 protected:
  void onClose() override;

 private:
  void leave();
  const Ref<Catalog> catalog_;
  bool hasLeft_ = false;
};

}  // namespace talvo
