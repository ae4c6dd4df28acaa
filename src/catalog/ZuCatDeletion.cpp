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
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  // Before the first sync, the owner isn't known.
  if (!isOwnImport(catalog, photo) && !co_await isOwnerP(catalog)) co_await Outcome::error(kDenied);
  if (!Document::changeCounter.in(photo)) co_await Outcome::error("No such photo");
  LkLogging::log("ZuCatalogService :: deletePhoto").debug("Deleting original for %s", photoId);
  Table overlay{{"_deleted", true}};
  AssetFields::originalFilePath.remove(overlay);
  AssetFields::latestOriginalFilePath.remove(overlay);
  AssetFields::proxyFilePath.remove(overlay);
  // The document is changed before the files are deleted, so that every photo in the catalog still
  // has its original.
  co_await CatalogDocuments::editP(catalog, Document::kAsset, photoId, overlay);
  ZuCatalogUploadStatus::discardFiles(photo);
  co_await deleteCommentsP(catalog, photoId);
}

Running<void> ZuCatDeletion::deletePhotosP(Catalog& catalog, Table photoIds) {
  Table denied;
  for (const Value& id : photoIds.items()) {
    const Outcome deleted = co_await settled(deletePhotoP(catalog, std::string(id.text())));
    if (deleted.isError() && deleted.message() == kDenied) {
      denied.set(id, kDenied);
    } else {
      co_await deleted;
    }
  }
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
