#include "catalog/ZuCatDeletion.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxUnknown.h"
#include "documents/AssetFields.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/ZuCatalogUploadStatus.h"

namespace talvo {

namespace {

constexpr const char* kDenied = "permissionDenied";

bool isOwnImport(Catalog& catalog, const Table& photo) {
  return AssetFields::importedBy.in(photo).value_or(catalog.zuUserId()) == catalog.zuUserId();
}

Promise<bool> isOwnerP(Catalog& catalog) {
  return ZuCatUsers::catalogOwnerIdP(catalog)->mapDataP(
      [user = catalog.zuUserId()](std::string owner) { return owner == user; });
}

constexpr const char* kCommentsOfPhoto = "SELECT docId FROM comment WHERE assetId == ?";

Promise<void> deleteCommentsP(Catalog& catalog, std::string photoId) {
  const Rows comments = co_await catalog.indexStore().queryP(kCommentsOfPhoto, {photoId});
  if (comments.empty()) co_return;
  Table deletions;
  for (Row comment : comments)
    deletions.append(Table{{"docType", Document::kComment},
                           {"docId", comment.value(0)},
                           {"value", Table{{"_deleted", true}}}});
  co_await catalog.docStore().setServerValuesP(deletions);
}

/// Resolves with the photo's document. Fails if the user may not delete the photo, or if there is
/// none.
Promise<Table> deletablePhotoP(Catalog& catalog, std::string photoId) {
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  // Before the first sync, the owner isn't known.
  if (!isOwnImport(catalog, photo) && !co_await isOwnerP(catalog)) co_await Outcome::error(kDenied);
  if (!Document::changeCounter.in(photo)) co_await Outcome::error("No such photo");
  co_return photo;
}

/// Returns the edit that removes the paths of a deleted photo's files from its document. It changes
/// nothing if the original was moved meanwhile, since it had just been uploaded.
Table removalOfPaths(const Table& photo) {
  using namespace AssetFields;
  Table overlay;
  originalFilePath.remove(overlay);
  latestOriginalFilePath.remove(overlay);
  proxyFilePath.remove(overlay);
  Table edit = CatalogDocuments::editOf(Document::kAsset, Document::idOf(photo), overlay);
  edit.set("onlyWhile",
           Table{{"field", originalFilePath.path()}, {"value", originalFilePath.in(photo)}});
  return edit;
}

/// Deletes photos together, because each write waits for the disk.
Promise<void> deleteP(Catalog& catalog, Table photos) {
  if (photos.empty()) co_return;
  Table ids, removals;
  for (const Value& photo : photos.items()) ids.append(Document::idOf(photo.table()));
  LkLogging::log("ZuCatalogService :: deletePhoto").debug("Deleting original for %s", ids);
  // The documents are changed before the files are deleted, so that every photo in the catalog
  // still has its original. They keep the paths until then: if the app is killed, the next sync
  // deletes the files.
  co_await CatalogDocuments::editPhotosP(catalog, ids, {{"_deleted", true}});
  for (const Value& photo : photos.items()) {
    ZuCatalogUploadStatus::discardFiles(photo.table());
    co_await deleteCommentsP(catalog, std::string(Document::idOf(photo.table())));
    removals.append(removalOfPaths(photo.table()));
  }
  (void)co_await settled(catalog.docStore().applyOverlaysP(removals));
}

/// Resolves with whether the user has imported any of the photos, or "maybe" if none of the first
/// `limit` was.
Promise<Value> scanP(Catalog& catalog, Table photoIds, size_t limit) {
  for (size_t index = 1; index <= photoIds.length(); index++) {
    if (isOwnImport(catalog, co_await ZuCatPhotoInfo::photoInfoP(catalog, photoIds[index].text())))
      co_return true;
    if (index == limit) co_return "maybe";
  }
  co_return false;
}
Behavior<Value> scanB(Catalog& catalog, const Table& photoIds, size_t limit) {
  return Behavior<Value>(scanP(catalog, photoIds, limit)->untilResolvedB({HxUnknown::value()}));
}

/// True if the user is the catalog's owner, or else the value of `forOthersB`. Before the first
/// sync, the owner isn't known, and the user counts as one of the others.
template <class F>
Behavior<Value> unlessOwnerB(Catalog& catalog, F forOthersB) {
  return ZuCatUsers::catalogOwnerIdB(catalog)->closingMapSwitchB(
      [=, catalog = Ref(&catalog)](Value owner) {
        const bool isOwner = owner == catalog->zuUserId();
        return isOwner ? Behavior<Value>(LkReactive::constantB({true})) : forOthersB(*catalog);
      });
}

}  // namespace

Running<void> ZuCatDeletion::deletePhotoP(Catalog& catalog, std::string photoId) {
  const Table photo = co_await deletablePhotoP(catalog, photoId);
  co_await deleteP(catalog, Table::list({photo}));
}

Running<void> ZuCatDeletion::deletePhotosP(Catalog& catalog, Table photoIds) {
  Table denied, photos;
  for (const Value& id : photoIds.items()) {
    const Outcome photo = co_await settled(deletablePhotoP(catalog, std::string(id.text())));
    const bool isDenied = photo.isError() && photo.message() == kDenied;
    if (isDenied) denied.set(id, kDenied);
    if (photo.isData()) photos.append(photo[0]);
    const bool mustEnd = !photo.isData() && !isDenied;
    constexpr size_t kMost = 10;
    if (photos.length() == kMost || mustEnd)
      co_await deleteP(catalog, std::exchange(photos, Table()));
    if (mustEnd) co_await photo;
  }
  co_await deleteP(catalog, photos);
  if (!denied.empty()) co_await Outcome("error", Value(denied));
}

Promise<Value> ZuCatDeletion::canDeletePhotosP(Catalog& catalog, Table photoIds, size_t limit) {
  if (co_await isOwnerP(catalog)) co_return true;
  co_return scanP(catalog, photoIds, limit);
}

Behavior<Value> ZuCatDeletion::canDeletePhotosB(Catalog& catalog, const Table& photoIds,
                                                size_t limit) {
  return unlessOwnerB(catalog, [=](Catalog& open) { return scanB(open, photoIds, limit); });
}

Behavior<Value> ZuCatDeletion::canDeleteSelectedPhotosB(Catalog& catalog, size_t limit) {
  return unlessOwnerB(catalog, [limit](Catalog& open) {
    Behavior<Rows> selected =
        open.indexStore().queryB("SELECT docId FROM selectedPhotos LIMIT ?", {limit});
    return selected->closingMapSwitchB([limit, catalog = Ref(&open)](Value answer) {
      const auto rows = rowsIn(answer);
      if (!rows) return Behavior<Value>(LkReactive::constantB({false}));
      Table ids;
      for (Row row : *rows) ids.append(row.value(0));
      return scanB(*catalog, ids, limit);
    });
  });
}

}  // namespace talvo
