/*
 * Sharing gives a photo or album a space document and a membership document that ties the item to
 * it; the index finds both by the item's id. Changes to one item run one after another through
 * `changeP`, so a later one sees what the earlier one did. `makeSpaceP` and `deleteSpaceP` only
 * edit documents, while `createP` and `deleteSpaceAndWaitP` ask the service and then bring the
 * documents into line with its answer. Reads skip this queue. The link is read from the space
 * document and can be absent there.
 */
#include "catalog/ZuCatSharing.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/HxArguments_uuid.h"
#include "documents/SpaceFields.h"
#include "reactive/ChangeQueue.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/HxZuDownloadTask.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

namespace {

using CatalogDocuments::documentP;
using CatalogDocuments::editOf;
using LkIdGenerator::uuidInLowercaseHex;
using ZuCatSharing::Link;
using ZuCatSharing::SharedUrl;
using ZuCatSharing::Text;

/// The names that documents and the index use for photos, and those for albums.
struct Kind {
  Text name;
  Text membershipType;
  const char* itemKey;
  const char* membershipKey;
  // The first column must be the membership and the second the space, since the readers go by
  // position.
  const char* lookUp;
};
constexpr Kind kKinds[] = {{Document::kAsset, Document::kSpaceAsset, "assetId", "space_asset_id",
                            "SELECT docId, spaceId FROM space_asset WHERE assetId == ?"},
                           {Document::kAlbum, Document::kSpaceAlbum, "albumId", "space_album_id",
                            "SELECT docId, spaceId FROM space_album WHERE albumId == ?"}};

// The result points into the constant table, so items can keep and copy the pointer.
const Kind* kindOf(Text name) {
  for (const Kind& kind : kKinds)
    if (kind.name == name) return &kind;
  throw Error("docType must be 'asset' or 'album'");
}

// Looks up the kind at once, so a wrong one raises before anything is queued. The id is copied, as
// the caller's text may be gone when the change runs.
struct Item {
  Item(Text kindName, Text itemId) : kind(kindOf(kindName)), id(itemId) {}
  const Kind* kind;
  std::string id;
};

/// A queue of changes for each photo and album, by id. If a user shares something and then ends the
/// sharing at once, the second change waits for the first.
struct State {
  std::map<std::string, ChangeQueue> changes;
};
template <class F>
auto changeP(Catalog& catalog, const Item& item, F change) {
  // The closure holds copies of the change and the item, because it may run after this function
  // has returned.
  return catalog.state<State>().changes[item.id].addP(
      [=, catalog = Ref(&catalog)] { return change(*catalog, item); });
}

/// Resolves with the membership and the space of each sharing of the item. While another device's
/// sharing and one from here haven't been merged, there are two.
Promise<Rows> sharingsP(Catalog& catalog, const Item& item) {
  return catalog.indexStore().queryP(item.kind->lookUp, {item.id});
}
// If there are two sharings, the first row decides.
Promise<Value> spaceIdP(Catalog& catalog, const Item& item) {
  return sharingsP(catalog, item)->mapDataP([](Rows rows) { return rows[0].value(1); });
}

Behavior<std::optional<std::string>> spaceIdB(Catalog& catalog, const Item& item) {
  return firstValueB<std::string>(catalog.indexStore().queryB(item.kind->lookUp, {item.id}), 1);
}

/// Returns the content of the document that adds an item to a space.
Table membershipOf(const Item& item, const std::string& space) {
  return {{"space", Table{{"_id", space}}}, {item.kind->name, Table{{"_id", item.id}}}};
}

/// Returns the edits that delete a space and the item's membership in it.
Table deletionsOf(const Item& item, Text space, Text membership) {
  Table deleted{{"_deleted", true}};
  // The service may have refused the space before, as it didn't know the photo yet. Its deletion
  // doesn't wait for that.
  Document::uploadWave.remove(deleted);
  // Both edits belong in one write, so that no membership is left pointing to a deleted space.
  return Table::list({editOf(Document::kSpace, space, deleted),
                      editOf(item.kind->membershipType, membership, deleted)});
}

std::string urlOf(Catalog& catalog, const std::string& space) {
  return ZuCatalogUrls::catalogUrl(catalog.getCatalogId()) + "/spaces/" + space;
}

Value linkIn(const Table& space) { return SpaceFields::webLink.in(space); }

Promise<Value> linkP(Catalog& catalog, const std::string& space) {
  return documentP(catalog, Document::kSpace, space)->mapDataP(&linkIn);
}

Behavior<std::optional<std::string>> linkB(Catalog& catalog, Text space) {
  return catalog.docStore().docValueB(Document::kSpace, space)->mapB([](Value document) {
    return document.isTable() ? linkIn(document.table()) : Value();
  });
}

Behavior<std::optional<std::string>> urlB(Catalog& catalog, const Item& item) {
  return spaceIdB(catalog, item)->closingMapSwitchB([catalog = Ref(&catalog)](Value space) {
    // Without a space there is no link to follow, so the value stays absent until a sharing
    // appears and the switch moves to its document.
    return space.isText() ? linkB(*catalog, space.text())
                          : Behavior<std::optional<std::string>>(LkReactive::constantB());
  });
}

HxZuDownloadTask::Context downloadContext(Catalog& catalog) {
  return {.docStore = Ref(&catalog.docStore()),
          .indexStore = Ref(&catalog.indexStore()),
          .zuUser = Ref(&catalog.zuUser()),
          .catalogId = catalog.getCatalogId(),
          .catalogUrl = ZuCatalogUrls::catalogUrl(catalog.getCatalogId())};
}

// Returns the space, its link and whether this call made it. The item is taken by value, since the
// coroutine still needs it after it has waited.
Promise<std::string, Value, bool> createP(Catalog& catalog, Item item, bool isRetry = false) {
  const Value present = co_await spaceIdP(catalog, item);
  if (present.isText()) {
    // A space made by `makeSpaceP` may not have reached the service yet, so this link can be
    // absent.
    const Value link = co_await linkP(catalog, present.toText());
    co_return {present.toText(), link, false};
  }
  // The second attempt only looks for the space that the sync should have brought. Ending here
  // limits this to one retry.
  if (isRetry) co_return Outcome::error("share_failed");

  const Kind& kind = *item.kind;
  // The ids are made here, so the request, the documents and a possible deletion all name the same
  // space and membership.
  const std::string space = uuidInLowercaseHex(), membership = uuidInLowercaseHex();
  const Table resource{{"type", kind.name}, {"_id", item.id}, {kind.membershipKey, membership}};
  const Table request{
      {"download", false}, {"private", false}, {"resources", Table::list({resource})}};
  // HTTP errors come back as data, as the status decides below what happens to the documents.
  const HttpOptions options{.requestHeaders = {{"If-None-Match", item.id},
                                               {"Content-Type", "application/json"},
                                               {"Accept", "application/json"}},
                            .returnHttpErrorsAsData = true};
  const ServiceAnswer answer = co_await settled(catalog.zuUser().putP(
      urlOf(catalog, space), LkJsonEncoder::encodeZuUploadJson(request), options));
  constexpr int kHasAnotherSpace = 1028;
  if (answer.httpStatus == 412 && answer.serviceError().code == kHasAnotherSpace) {
    // The service has a space for this item that isn't known here. The sync should bring its
    // documents, and the retry then finds them in the index.
    co_await ZuCatSyncStatus::syncUntilKnownP(catalog, urlB(catalog, item));
    co_return createP(catalog, item, /*isRetry=*/true);
  }
  // The service may have created the space even though the response was lost. These deletions make
  // the next sync delete it there.
  if (answer.httpStatus != 201 && !answer.isSurelyNotStored())
    co_await catalog.docStore().applyOverlaysP(deletionsOf(item, space, membership));
  // Passes on a request that failed outright. It comes after the deletions, since it would
  // otherwise end the coroutine before them.
  co_await answer;
  if (answer.httpStatus != 201) co_return Outcome::error("share_failed");

  // This fails if another device has ended the sharing before the response arrived. After any
  // failure, the sharing ends, since the user is told that it hasn't begun.
  const Outcome reloaded = co_await settled(HxZuDownloadTask::reloadDocumentP(
      downloadContext(catalog), Document::kSpace, urlOf(catalog, space)));
  if (!reloaded.isData())
    co_await catalog.docStore().applyOverlaysP(deletionsOf(item, space, membership));
  co_await reloaded;
  // The request has already created this membership on the service. It is therefore stored as the
  // service's value and not as an edit of this device.
  co_await catalog.docStore().setServerValueP(kind.membershipType, membership,
                                              membershipOf(item, space));
  const Value link = co_await linkP(catalog, space);
  if (!link.isText()) co_return Outcome::error("share_failed");
  co_return {space, link, true};
}

Promise<std::string> makeSpaceP(Catalog& catalog, Item item, std::optional<std::string> subtype) {
  const Value present = co_await spaceIdP(catalog, item);
  if (present.isText()) co_return present.toText();
  const Kind& kind = *item.kind;
  const Table shared = co_await documentP(catalog, kind.name, item.id);
  // A missing change counter is treated like a missing document. Without this check, a space would
  // be made for an unknown or deleted item.
  if (!Document::changeCounter.in(shared) || Document::isDeleted(shared))
    co_await Outcome::error("There is no such " + std::string(kind.name));
  const std::string space = uuidInLowercaseHex(), membership = uuidInLowercaseHex();
  const Table local{{kind.itemKey, Uuid(item.id).text()}, {kind.membershipKey, membership}};
  const Table overlay{{"_localOnly", Table{{kind.name, local}}},
                      {"download", true},
                      {"private", false},
                      {"subtype", subtype}};
  // Both documents are written in one step. The id is returned without waiting for the service, so
  // the link may still be missing.
  co_await catalog.docStore().applyOverlaysP(
      Table::list({editOf(Document::kSpace, space, overlay),
                   editOf(kind.membershipType, membership, membershipOf(item, space))}));
  co_return space;
}

Promise<void> deleteSpaceP(Catalog& catalog, Item item) {
  const Rows sharings = co_await sharingsP(catalog, item);
  if (sharings.empty()) co_await Outcome::error(std::string(item.kind->name) + " is not shared");
  // The edits of all sharings are gathered first, so two sharings end with one write of four
  // edits.
  Table deletions;
  // The rows give the membership first, but `deletionsOf` takes the space first. Both are texts,
  // so a swap would compile.
  for (auto [membership, space] : sharings.as<Text, Text>()) {
    const Table edits = deletionsOf(item, space, membership);
    for (const Value& edit : edits.items()) deletions.append(edit);
  }
  co_await catalog.docStore().applyOverlaysP(deletions);
}

Promise<void> deleteSpaceAndWaitP(Catalog& catalog, Item item) {
  const Rows sharings = co_await sharingsP(catalog, item);
  for (auto [membership, space] : sharings.as<Text, Text>()) {
    // The sharings are ended one at a time, and the first failure leaves the later ones as they
    // are.
    const ServiceAnswer answer = co_await settled(
        catalog.zuUser().getP(urlOf(catalog, std::string(space)),
                              {.requestMethod = "DELETE", .returnHttpErrorsAsData = true}));
    // The documents are also deleted if the response was lost. If the service still has the space,
    // the next sync deletes it there.
    if (answer.isDeleted() || !answer.isSurelyNotStored())
      co_await catalog.docStore().applyOverlaysP(deletionsOf(item, space, membership));
    // A failed request ends the coroutine here, so the documents have to be dealt with before.
    co_await answer;
    if (!answer.isDeleted()) co_await Outcome::error("cannot unshare");
  }
}

Promise<Value> urlP(Catalog& catalog, Item item, Link which) {
  // This also waits for the sharing itself: for an item that isn't shared, the promise stays open
  // until there is a space with a link.
  if (which == Link::onceThere)
    co_return co_await LkReactivePromiseBridge::behaviorToPromise(
        urlB(catalog, item), [](Value link) { return link.isText(); });
  const Value space = co_await spaceIdP(catalog, item);
  if (!space.isText()) co_return Value();
  co_return linkP(catalog, space.toText());
}

}  // namespace

Running<std::string> ZuCatSharing::shareAssetOrAlbum(Catalog& catalog, Text kind, Text id,
                                                     const Subtype& subtype) {
  // The subtype is captured by value, since the change may have to wait its turn.
  return changeP(catalog, {kind, id}, [subtype](Catalog& open, const Item& item) {
    return makeSpaceP(open, item, subtype);
  });
}
Running<void> ZuCatSharing::unshareAssetOrAlbumP(Catalog& catalog, Text kind, Text id) {
  return changeP(catalog, {kind, id}, &deleteSpaceP);
}

SharedUrl ZuCatSharing::createSharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id) {
  return changeP(catalog, {kind, id},
                 [](Catalog& open, const Item& item) { return createP(open, item); });
}
Running<void> ZuCatSharing::unshareAssetOrAlbumAndWaitP(Catalog& catalog, Text kind, Text id) {
  return changeP(catalog, {kind, id}, &deleteSpaceAndWaitP);
}

Behavior<bool> ZuCatSharing::isAssetOrAlbumSharedB(Catalog& catalog, Text kind, Text id) {
  return spaceIdB(catalog, {kind, id})->closingMapB([](Value space) { return space.isText(); });
}
Promise<bool> ZuCatSharing::isAssetOrAlbumSharedP(Catalog& catalog, Text kind, Text id) {
  // This doesn't wait for queued changes, so it can miss a sharing that is still being made.
  return spaceIdP(catalog, {kind, id})
      ->mapDataP([](Value space) { return space.isText(); })
      ->runUntilDoneP();
}

Behavior<std::optional<std::string>> ZuCatSharing::sharedAssetOrAlbumUrlB(Catalog& catalog,
                                                                          Text kind, Text id,
                                                                          Text spaceId) {
  // The item is built even if the space is given, so a wrong kind raises in both cases.
  const Item item(kind, id);
  return spaceId.empty() ? urlB(catalog, item) : linkB(catalog, spaceId);
}
Promise<Value> ZuCatSharing::sharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id,
                                                    Link which) {
  return urlP(catalog, {kind, id}, which);
}

Behavior<std::optional<std::string>> ZuCatSharing::albumSpaceIdB(Catalog& catalog, Text albumId) {
  return spaceIdB(catalog, {Document::kAlbum, albumId});
}
Promise<Value> ZuCatSharing::albumSpaceIdP(Catalog& catalog, Text albumId) {
  return spaceIdP(catalog, {Document::kAlbum, albumId});
}

}  // namespace talvo
