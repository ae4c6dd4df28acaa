#include "catalog/ZuCatDeletion.h"

#include "catalog/ZuCatHelperFns.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxUnknown.h"
#include "documents/AssetFields.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/ZuCatalogUploadStatus.h"
#include "util/LkFileUtils.h"

namespace talvo {

namespace {

bool isOwnImport(Catalog& catalog, const Table& photo) {
  return AssetFields::importedBy.in(photo).value_or(catalog.zuUserId()) == catalog.zuUserId();
}

/// What is on this device of the photo, as far as others don't need it.
struct LocalFiles {
  explicit LocalFiles(const Table& photo)
      : original(ZuCatHelperFns::findAndCorrectOriginalPath(photo)),
        latestOriginal(pathOf(AssetFields::latestOriginalFilePath.in(photo))),
        proxy(pathOf(AssetFields::proxyFilePath.in(photo))) {}
  static std::optional<std::string> pathOf(std::optional<std::string_view> path) {
    if (!path) return std::nullopt;
    return ZuCatalogUploadStatus::checkAndCorrectLocalPath(std::string(*path));
  }
  /// What can't be deleted takes room, but the photo is gone all the same.
  void trash() const {
    for (const auto& path : {original, latestOriginal})
      if (path) (void)LkFileUtils::moveToTrash(*path);
    if (proxy) (void)LkFileUtils::remove(*proxy);
  }
  std::optional<std::string> original, latestOriginal, proxy;
};

Promise<void> deleteCommentsP(Catalog& catalog, const std::string& photoId) {
  return Promise<void>(catalog.indexStore()
                           .queryP("SELECT docId FROM comment WHERE assetId == ?", {photoId})
                           ->mapDataP([catalog = Ref(&catalog)](Rows comments) -> Resolution {
                             if (comments.empty()) return Outcome::data(true);
                             Table deletions;
                             for (Row comment : comments)
                               deletions.append(Table{{"docType", Document::kComment},
                                                      {"docId", comment.value(0)},
                                                      {"value", Table{{"_deleted", true}}}});
                             return catalog->docStore().setServerValuesP(deletions)->mapDataP(
                                 [] { return true; });
                           }));
}

Promise<void> deleteP(Catalog& catalog, const std::string& photoId, bool isOwner) {
  return Promise<void>(ZuCatPhotoInfo::photoInfoP(catalog, photoId)
                           ->mapDataP([=, catalog = Ref(&catalog)](Table photo) -> Resolution {
                             if (!isOwner && !isOwnImport(*catalog, photo))
                               return Outcome::error("permissionDenied");
                             if (!Document::changeCounter.in(photo))
                               return Outcome::error("No such photo");
                             LkLogging::log("ZuCatalogService :: deletePhoto")
                                 .debug("Deleting original for %s", photoId);
                             Table overlay{{"_deleted", true}};
                             AssetFields::originalFilePath.remove(overlay);
                             AssetFields::latestOriginalFilePath.remove(overlay);
                             AssetFields::proxyFilePath.remove(overlay);
                             // First the document: a photo that is still listed has its original.
                             return catalog->docStore()
                                 .applyOverlayToDocumentP({{"docType", Document::kAsset},
                                                           {"docId", photoId},
                                                           {"overlay", overlay}})
                                 ->mapDataP([=, files = LocalFiles(photo)] {
                                   files.trash();
                                   return deleteCommentsP(*catalog, photoId);
                                 });
                           }));
}

template <class F>
auto withOwnershipP(Catalog& catalog, F next) {
  return ZuCatUsers::catalogOwnerIdP(catalog)->mapDataP(
      [next, catalog = Ref(&catalog)](std::string owner) {
        return next(*catalog, owner == catalog->zuUserId());
      });
}

/// Looks at one photo after the other, from that place on.
Promise<Value> scanP(Catalog& catalog, const Table& photoIds, size_t limit, size_t place = 1) {
  if (place > photoIds.length()) return Outcome::data(false);
  return Promise<Value>(ZuCatPhotoInfo::photoInfoP(catalog, photoIds[place].text())
                            ->mapDataP([=, catalog = Ref(&catalog)](Table photo) -> Resolution {
                              if (isOwnImport(*catalog, photo)) return Outcome::data(true);
                              if (place == limit) return Outcome::data("maybe");
                              return scanP(*catalog, photoIds, limit, place + 1);
                            }));
}

}  // namespace

Promise<void> ZuCatDeletion::deletePhotoP(Catalog& catalog, std::string_view photoId) {
  return Promise<void>(withOwnershipP(catalog,
                                      [id = std::string(photoId)](Catalog& catalog, bool isOwner) {
                                        return deleteP(catalog, id, isOwner);
                                      }))
      ->runUntilDoneP();
}

Running<void> ZuCatDeletion::deletePhotosP(Catalog& catalog, const Table& photoIds) {
  return Promise<void>(
             withOwnershipP(catalog,
                            [photoIds](Catalog& catalog, bool isOwner) {
                              Table denied;
                              return LkPromises::allP(
                                         [=, catalog = Ref(&catalog)](std::string id) {
                                           return deleteP(*catalog, id, isOwner)
                                               ->mapP([=](const Outcome& outcome) mutable {
                                                 const bool isDenied =
                                                     outcome.isError() &&
                                                     outcome.message() == "permissionDenied";
                                                 if (!isDenied) return outcome;
                                                 denied.set(id, "permissionDenied");
                                                 return Outcome::data(true);
                                               });
                                         },
                                         photoIds)
                                  ->mapDataP([denied] {
                                    return denied.empty() ? Outcome::data(true)
                                                          : Outcome("error", Value(denied));
                                  });
                            }))
      ->runUntilDoneP();
}

Promise<Value> ZuCatDeletion::canDeletePhotosP(Catalog& catalog, const Table& photoIds,
                                               size_t limit) {
  return Promise<Value>(
      withOwnershipP(catalog, [=](Catalog& catalog, bool isOwner) -> Promise<Value> {
        if (isOwner) return Outcome::data(true);
        return scanP(catalog, photoIds, limit);
      }));
}

Behavior<Value> ZuCatDeletion::canDeleteSelectedPhotosB(Catalog& catalog, size_t limit) {
  return ZuCatUsers::catalogOwnerIdB(catalog)->closingMapSwitchB(
      [limit, catalog = Weak(&catalog)](Value owner) -> Behavior<Value> {
        Ref<Catalog> open = catalog.lock();
        if (!owner.isText() || !open) return Behavior<Value>(LkReactive::constantB({false}));
        if (owner == open->zuUserId()) return Behavior<Value>(LkReactive::constantB({true}));
        AnyBehavior selected =
            open->indexStore().queryB("SELECT docId FROM selectedPhotos LIMIT ?", {limit});
        return Behavior<Value>(selected->closingMapSwitchB([=](Value answer) -> AnyBehavior {
          Ref<Catalog> open = catalog.lock();
          if (!Parameter<Rows>::fits(answer) || !open) return LkReactive::constantB({false});
          Table ids;
          for (Row row : Parameter<Rows>::read(answer)) ids.append(row.value(0));
          return LkReactivePromiseBridge::promiseToBehavior(scanP(*open, ids, limit),
                                                            {HxUnknown::value()});
        }));
      });
}

}  // namespace talvo
