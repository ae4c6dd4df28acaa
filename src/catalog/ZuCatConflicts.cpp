/*
 * Detects, counts, describes and resolves conflicts between a photo's local edits and the
 * service's version. Whether one photo has a conflict is read from its document, but the count
 * comes from the index. Resolving reads the document and its edits, chooses what replaces them,
 * and hands both to the document store as one write that is tied to the document's change counter.
 * Resolving with "fork" first copies the photo and then resolves the original with "server".
 */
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
#include "transfers/AssetPicture.h"
#include "util/LkJsonDecoder.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;
using ZuCatConflicts::ResolveWith;

Log& log() { return LkLogging::log("ZuCatalogService :: conflict"); }

/// Returns an overlay for a photo whose local edits are given up. It removes this device's
/// renditions if the service has its own, which are then downloaded. Renditions that the service
/// doesn't have yet remain, to be uploaded. So do the user's own heart and flag, which are part of
/// neither version.
Table afterGivingUp(const Table& photo, const Table& givenUp) {
  // Whether the service already has the develop settings of this device's renditions.
  const bool hasOurs =
      givenUp["develop"].isAbsent() && (*Document::conflict.in(photo))["develop"].isAbsent();
  bool keepsOurs = false;
  Table overlay;
  for (const AssetPicture* picture : AssetPicture::kRenditions) {
    // A rendition is kept only if neither the given-up edits nor the service's version changes
    // `develop`, and it is still to be sent. So giving up a mere change of the date keeps a
    // preview that waits for its upload, but giving up a develop change doesn't.
    const bool isWanted = hasOurs && picture->state(photo) == AssetPicture::State::toBeSent;
    keepsOurs = keepsOurs || isWanted;
    if (!isWanted && picture->link.href.in(photo)) picture->fields.all.remove(overlay);
  }
  // One kept rendition is enough to leave this field alone, since the develop settings it was made
  // from remain valid.
  if (!keepsOurs) AssetFields::devSettingsLastSetAtRev.set(overlay, "reverted");
  for (const char* field : {"favorites", "reviews"}) overlay.set(field, givenUp[field]);
  return overlay;
}

// The order has to be that of `ResolveWith`, whose values are the indices: `fork` is 2 and gives
// "fork". A new choice needs a name here and a place in the loop of `toResolveWith`.
constexpr const char* kChoices[] = {"local", "server", "fork"};
const char* nameOf(ResolveWith choice) { return kChoices[static_cast<int>(choice)]; }

// Repeats itself until the document stays unchanged between reading and writing. If the counter
// was 7 when read and the sync has made it 8, the store refuses the write, and the next round
// reads the new document and edits. If the conflict has gone by then, that round fails.
Promise<void> resolveP(Catalog& catalog, std::string assetId, ResolveWith resolveWith) {
  const auto [document, edits] =
      co_await catalog.docStore().docValueOnceP(Document::kAsset, assetId);
  log().debug("docValue before resolving conflict was %s", document);
  const Table photo = document.tableOrEmpty();
  // Awaiting a failed outcome ends the coroutine with that failure, so nothing is written. A
  // document that doesn't exist ends here too, as an empty table.
  if (!Document::conflict.in(photo)) co_await Outcome::error("There was no conflict to resolve.");
  if (resolveWith == ResolveWith::fork) {
    // The copy has to come first, because it takes the edits that the next step gives up. If
    // copying fails, the conflict and the edits remain. A retry after a change by the sync happens
    // within the next step, so it makes no second copy.
    co_await ZuCatCopying::copyPhotoP(catalog, assetId);
    co_return co_await ZuCatConflicts::resolveConflictP(catalog, assetId, ResolveWith::server);
  }
  // All of this is one write. Otherwise the sync could upload renditions of the edits that were
  // given up.
  const Outcome resolved = co_await settled(catalog.docStore().resolveConflictP(
      Document::kAsset, assetId, Document::changeCounter.in(photo).value_or(0), nameOf(resolveWith),
      resolveWith == ResolveWith::server ? afterGivingUp(photo, edits.table()) : Table()));
  // The sync has changed the document meanwhile, so this tries again.
  if (resolved == Outcome::error("document has evolved since expected change counter"))
    co_return co_await resolveP(catalog, assetId, resolveWith);
  co_await resolved;
}

Promise<std::string> fullNameP(Catalog& catalog, std::string userId) {
  // A failure here is not passed on, because the accounts service can still be asked. It is also
  // asked if the user isn't in the list or has no name there.
  const Outcome users = co_await settled(ZuCatUsers::catalogUsersP(catalog));
  if (users.isData())
    for (const Value& user : users[0].table().items())
      if (const Value name = derefOpt(user, "full_name");
          derefOpt(user, "_id") == userId && name.isText())
        co_return name.toText();
  const auto [body, info] =
      co_await catalog.zuUser().getP(ZuCatalogUrls::baseServerUrl() + "/v1.0/accounts/" + userId);
  const Value name = derefOpt(LkJsonDecoder::decodeWebSafeJson_stripNull(body), "full_name");
  if (!name.isText())
    co_return Outcome::error("getNameForUserP: could not fetch the name for this user");
  co_return name.toText();
}

Promise<Table> changeDetailsP(Catalog& catalog, std::string photoId) {
  auto fail = [](const char* reason) {
    return Outcome::error("ImportMethods:getChangeDetailsP: " + std::string(reason));
  };
  const Table photo = co_await ZuCatPhotoInfo::photoInfoP(catalog, photoId);
  if (!photo["_serverProvidedMetadata"].isTable())
    co_return fail("Could not fetch server metadata for this asset.");
  const Value links = derefOpt(photo, "_serverProvidedMetadata", "links");
  if (!links.isTable()) co_return fail("Could not fetch links for this asset.");
  const auto conflict = Document::conflict.in(photo);
  if (!conflict) co_return fail("This photo does not have a conflict.");
  const std::string by = derefOpt(links, "/rels/latest_revision", "created_by").textOrEmpty();
  // Takes what follows the last slash: "accounts/12ab" gives "12ab". Without a slash, `rfind`
  // returns `npos`, and adding 1 wraps to 0, so the whole text is kept and left to the check
  // below.
  const std::string creator = by.substr(by.rfind('/') + 1);
  if (!HxArguments_uuid::isUuid(std::string_view(creator)))
    co_return fail("Could not tell who changed this asset.");

  Table details{{"changedAtTime_local", photo["changedAtTime"]},
                {"changedAtTime_remote", (*conflict)["changedAtTime"]}};
  // With both changes by the same user, the names of people would be equal, so the devices tell
  // the versions apart.
  if (creator == catalog.zuUserId()) {
    details.set("changedBy_local", photo["changedOnDevice"]);
    details.set("changedBy_remote", (*conflict)["changedOnDevice"]);
  } else {
    details.set("changedBy_local", derefOpt(co_await catalog.zuUser().userInfoP(), "full_name"));
    details.set("changedBy_remote", co_await fullNameP(catalog, creator));
  }
  co_return details;
}

}  // namespace

Behavior<bool> ZuCatConflicts::hasConflictB(Catalog& catalog, std::string_view assetId) {
  return catalog.docStore()
      .fieldValueB(Document::kAsset, assetId, Document::conflict.path())
      ->mapB([](Value conflict) { return conflict.isTable(); });
}

Behavior<std::optional<int64_t>> ZuCatConflicts::countOfPhotosWithConflictsB(
    Catalog& catalog, std::string_view albumId) {
  return firstValueB<int64_t>(PhotoQuery("count(*)", "zuUploadStatus")
                                  .where("zuUploadStatus.zuUploadStatus == '_conflict'")
                                  .in({.albumId = std::string(albumId)})
                                  .askB(catalog.indexStore()));
}

Behavior<bool> ZuCatConflicts::anyPhotoHasConflictB(Catalog& catalog, std::string_view albumId) {
  // A count that is still absent gives false, so false can also mean that the index hasn't
  // answered yet.
  return countOfPhotosWithConflictsB(catalog, albumId)->closingMapB([](Value count) {
    return count.isNumber() && count.number() > 0;
  });
}

ZuCatConflicts::ResolveWith ZuCatConflicts::toResolveWith(std::string_view name) {
  for (ResolveWith choice : {ResolveWith::local, ResolveWith::server, ResolveWith::fork})
    if (name == nameOf(choice)) return choice;
  throw Error("ZuCatalogService:resolveConflictP: a conflict can't be resolved with " +
              std::string(name));
}

Running<void> ZuCatConflicts::resolveConflictP(Catalog& catalog, std::string assetId,
                                               ResolveWith resolveWith) {
  log().info("resolveConflictP for photo %s resolveWith = %s", assetId, nameOf(resolveWith));
  // The outcome is held back, even a failure, so that the document can be logged before the caller
  // gets it.
  const Outcome outcome = co_await settled(resolveP(catalog, assetId, resolveWith));
  if (log().level() == Log::Level::DEBUG) {
    // Settled, so that a failure to read the photo for the log doesn't replace the outcome of
    // resolving.
    const Outcome photo = co_await settled(ZuCatPhotoInfo::photoInfoP(catalog, assetId));
    log().debug("docValue AFTER resolving conflict was %s", photo[0]);
  }
  co_await outcome;
}

Promise<Table> ZuCatConflicts::getChangeDetailsP(Catalog& catalog, std::string_view photoId) {
  if (photoId.empty())
    throw Error("ZuCatalogService:getChangeDetailsP photoId must be a non-empty string");
  // The id is copied, because the coroutine can outlive the text that the caller's view refers to.
  // As this function is no coroutine itself, an empty id raises at the call.
  return changeDetailsP(catalog, std::string(photoId));
}

}  // namespace talvo
