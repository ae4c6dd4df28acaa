#include "catalog/ZuCatConflicts.h"

#include "accounts/ZuCatalogUrls.h"
#include "catalog/LiveQuery.h"
#include "catalog/PhotoScope.h"
#include "catalog/ZuCatCopying.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxArguments_uuid.h"
#include "core/LkLogging.h"
#include "core/LkTableUtils.h"
#include "documents/AssetFields.h"
#include "documents/UserFields.h"
#include "transfers/AssetPicture.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

Log& log() { return LkLogging::log("ZuCatalogService :: conflict"); }

/// The service's pictures are fetched anew; those that it doesn't have yet have still to be sent.
Promise<void> forgetOwnRenditionsP(Catalog& catalog, const std::string& assetId, const Table& photo,
                                   const Table& givenUp) {
  // Whether the service already has the settings that the device's pictures show.
  const bool hasOurs =
      givenUp["develop"].isAbsent() && (*Document::conflict.in(photo))["develop"].isAbsent();
  bool keepsOurs = false;
  Table overlay;
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    const bool isWanted = hasOurs && picture->isToBeSent(photo);
    keepsOurs = keepsOurs || isWanted;
    if (!isWanted && picture->link.href.in(photo)) picture->fields.all.remove(overlay);
  }
  if (!keepsOurs) AssetFields::devSettingsLastSetAtRev.set(overlay, "reverted");
  return catalog.docStore().applyOverlayToDocumentP(
      {{"docType", Document::kAsset}, {"docId", assetId}, {"overlay", overlay}});
}

Promise<void> resolveP(Catalog& catalog, const std::string& assetId, const Table& photo,
                       const char* resolveWith) {
  return catalog.docStore().resolveConflictP(
      Document::kAsset, assetId, Document::changeCounter.in(photo).value_or(0), resolveWith);
}

Promise<std::string> nameOfP(Catalog& catalog, const std::string& userId) {
  return Promise<std::string>(ZuCatUsers::catalogUsersP(catalog)->mapP(
      [userId, catalog = Ref(&catalog)](const Outcome& users) -> Resolution {
        if (users.isData())
          for (const Value& user : users[0].table().items())
            if (derefOpt(user, "_id") == userId && derefOpt(user, "full_name").isText())
              return Outcome::data(derefOpt(user, "full_name"));
        return catalog->zuUser()
            .getP(ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + userId)
            ->mapDataP([](Value body) {
              const Value name =
                  derefOpt(LkJsonDecoder::decodeWebSafeJson_stripNull(body), "full_name");
              if (name.isText()) return Outcome::data(name);
              return Outcome::error("getNameForUserP: could not fetch the name for this user");
            });
      }));
}

}  // namespace

Behavior<bool> ZuCatConflicts::hasConflictB(Catalog& catalog, std::string_view assetId) {
  return catalog.docStore()
      .fieldValueB(Document::kAsset, assetId, Document::conflict.path())
      ->mapB([](Value conflict) { return conflict.isTable(); });
}

Behavior<Value> ZuCatConflicts::countOfPhotosWithConflictsB(Catalog& catalog,
                                                            std::string_view albumId) {
  return firstValueB(PhotoQuery("count(*)", "zuUploadStatus")
                         .where("zuUploadStatus.zuUploadStatus == '_conflict'")
                         .in({.albumId = std::string(albumId)})
                         .askB(catalog.indexStore()));
}

Behavior<bool> ZuCatConflicts::anyPhotoHasConflictB(Catalog& catalog, std::string_view albumId) {
  return countOfPhotosWithConflictsB(catalog, albumId)->closingMapB([](Value count) {
    return count.isNumber() && count.number() > 0;
  });
}

ZuCatConflicts::ResolveWith ZuCatConflicts::toResolveWith(std::string_view name) {
  if (name == "local") return ResolveWith::local;
  if (name == "server") return ResolveWith::server;
  if (name == "fork") return ResolveWith::fork;
  throw Error("ZuCatalogService:resolveConflictP: a conflict can't be resolved with " +
              std::string(name));
}

Promise<void> ZuCatConflicts::resolveConflictP(Catalog& catalog, std::string_view assetId,
                                               ResolveWith resolveWith) {
  constexpr const char* kNames[] = {"local", "server", "fork"};
  log().info("resolveConflictP for photo %s resolveWith = %s", assetId,
             kNames[static_cast<int>(resolveWith)]);
  auto resolve = [=, catalog = Ref(&catalog),
                  id = std::string(assetId)](Table photo) -> Resolution {
    log().debug("docValue before resolving conflict was %s", photo);
    if (!Document::conflict.in(photo)) return Outcome::error("There was no conflict to resolve.");
    if (resolveWith == ResolveWith::local) return resolveP(*catalog, id, photo, "local");
    if (resolveWith == ResolveWith::fork)
      return ZuCatCopying::copyPhotoP(*catalog, id)->mapDataP([=] {
        return resolveConflictP(*catalog, id, ResolveWith::server);
      });
    return catalog->docStore()
        .docValueOnceP(Document::kAsset, id)
        ->mapDataP([=](const Value&, const Table& edits) {
          return resolveP(*catalog, id, photo, "server")->mapDataP([=] {
            return forgetOwnRenditionsP(*catalog, id, photo, edits);
          });
        });
  };
  auto tell = [catalog = Ref(&catalog), id = std::string(assetId)](const Outcome&) {
    if (log().level() != Log::Level::DEBUG) return;
    ZuCatPhotoInfo::photoInfoP(*catalog, id)
        ->mapDataP([](const Table& photo) {
          log().debug("docValue AFTER resolving conflict was %s", photo);
        })
        ->runUntilDone();
  };
  return Promise<void>(ZuCatPhotoInfo::photoInfoP(catalog, assetId)->mapDataP(resolve))
      ->observeP(tell)
      ->runUntilDoneP();
}

Promise<Table> ZuCatConflicts::getChangeDetailsP(Catalog& catalog, std::string_view photoId) {
  if (photoId.empty())
    throw Error("ZuCatalogService:getChangeDetailsP photoId must be a non-empty string");
  auto details = [catalog = Ref(&catalog)](Table photo) -> Resolution {
    const char* kPrefix = "ImportMethods:getChangeDetailsP: ";
    auto fail = [&](const char* reason) { return Outcome::error(std::string(kPrefix) + reason); };
    if (!photo["_serverProvidedMetadata"].isTable())
      return fail("Could not fetch server metadata for this asset.");
    const Value links = derefOpt(photo, "_serverProvidedMetadata", "links");
    if (!links.isTable()) return fail("Could not fetch links for this asset.");
    auto conflict = Document::conflict.in(photo);
    if (!conflict) return fail("This photo does not have a conflict.");
    const Value by = derefOpt(links, "/rels/latest_revision", "created_by");
    const std::string creator =
        by.isText() ? std::string(by.text().substr(by.text().rfind('/') + 1)) : "";
    if (!HxArguments_uuid::isUuid(std::string_view(creator)))
      return fail("Could not tell who changed this asset.");

    Table record{{"changedAtTime_local", photo["changedAtTime"]},
                 {"changedAtTime_remote", (*conflict)["changedAtTime"]}};
    if (creator == catalog->zuUserId()) {
      record.set("changedBy_local", photo["changedOnDevice"]);
      record.set("changedBy_remote", (*conflict)["changedOnDevice"]);
      return Outcome::data(record);
    }
    return catalog->zuUser().userInfoP()->mapDataP([=](Value me) {
      Table named = record.copy();
      named.set("changedBy_local", derefOpt(me, "full_name"));
      return nameOfP(*catalog, creator)->mapDataP([named](std::string name) {
        Table whole = named.copy();
        whole.set("changedBy_remote", name);
        return whole;
      });
    });
  };
  return Promise<Table>(ZuCatPhotoInfo::photoInfoP(catalog, photoId)->mapDataP(details));
}

}  // namespace talvo
