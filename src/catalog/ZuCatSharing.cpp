#include "catalog/ZuCatSharing.h"

#include "accounts/ServiceAnswer.h"
#include "accounts/ZuCatalogUrls.h"
#include "catalog/ChangeQueue.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/HxArguments_uuid.h"
#include "documents/SpaceFields.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "transfers/HxZuDownloadTask.h"
#include "util/LkIdGenerator.h"
#include "util/LkJsonEncoder.h"

namespace talvo {

namespace {

using LkIdGenerator::uuidInLowercaseHex;
using ZuCatSharing::Link;
using ZuCatSharing::SharedUrl;
using Text = std::string_view;

enum class Kind : uint8_t { asset, album };
struct Item {
  Kind kind;
  std::string id;
};
Item asset(Text id) { return {Kind::asset, std::string(id)}; }
Item album(Text id) { return {Kind::album, std::string(id)}; }

struct State {
  ChangeQueue changes;
};

/// How the documents and the index speak of a kind.
struct Words {
  const char* kind;
  std::string_view membershipType;
  const char* itemKey;
  const char* membershipKey;
  const char* lookUp;
};
const Words& wordsFor(const Item& item) {
  static constexpr Words kAsset{"asset", Document::kSpaceAsset, "assetId", "space_asset_id",
                                "SELECT docId, spaceId FROM space_asset WHERE assetId == ?"};
  static constexpr Words kAlbum{"album", Document::kSpaceAlbum, "albumId", "space_album_id",
                                "SELECT docId, spaceId FROM space_album WHERE albumId == ?"};
  return item.kind == Kind::asset ? kAsset : kAlbum;
}

/// The document that ties an item to its space, and the space; empty for what isn't shared.
struct Place {
  std::string membership;
  std::string space;
};
Place placeIn(const Rows& rows) {
  return {std::string(rows[0].text(0)), std::string(rows[0].text(1))};
}

template <class F>
auto withPlaceP(Catalog& catalog, const Item& item, F next) {
  return catalog.indexStore()
      .queryP(wordsFor(item).lookUp, {item.id})
      ->mapDataP(
          [next, catalog = Ref(&catalog)](Rows rows) { return next(*catalog, placeIn(rows)); });
}

/// The same once all that was shared or unshared before is done.
template <class F>
AnyPromise inTurnP(Catalog& catalog, const Item& item, F next) {
  return catalog.state<State>().changes.addP(
      [=, catalog = Ref(&catalog)] { return AnyPromise(withPlaceP(*catalog, item, next)); });
}

Promise<void> writeP(Catalog& catalog, std::string_view type, const std::string& id,
                     const Table& overlay) {
  return catalog.docStore().applyOverlayToDocumentP(
      {{"docType", type}, {"docId", id}, {"overlay", overlay}});
}

/// Both documents of a share, deleted, for a store that expects that under the key.
Table deletionsOf(const Item& item, const Place& place, const char* key) {
  const Table deleted{{"_deleted", true}};
  return Table::list({Table{{"docType", Document::kSpace}, {"docId", place.space}, {key, deleted}},
                      Table{{"docType", wordsFor(item).membershipType},
                            {"docId", place.membership},
                            {key, deleted}}});
}

std::string urlOf(Catalog& catalog, const std::string& space) {
  return ZuCatalogUrls::catalogsUrl() + "/" + catalog.getCatalogId() + "/spaces/" + space;
}

Value linkIn(const Value& space) {
  if (!space.isTable()) return {};
  const Table document = space.table();
  return SpaceFields::webLink.in(document);
}

Promise<Value> linkP(Catalog& catalog, const std::string& space) {
  return catalog.docStore().docValueOnceP(Document::kSpace, space)->mapDataP([](Value document) {
    return linkIn(document);
  });
}

HxZuDownloadTask::Context downloadContext(Catalog& catalog) {
  return {.docStore = Ref(&catalog.docStore()),
          .indexStore = Ref(&catalog.indexStore()),
          .zuUser = Ref(&catalog.zuUser()),
          .catalogId = catalog.getCatalogId(),
          .catalogUrl = ZuCatalogUrls::catalogsUrl() + "/" + catalog.getCatalogId()};
}

SharedUrl createP(Catalog& catalog, const Item& item, bool isRetry);

/// What comes of the service's answer to a new space.
SharedUrl takeAnswer(Catalog& catalog, const Item& item, const Place& made,
                     const ServiceAnswer& answer) {
  constexpr int kHasAnotherSpace = 1028;
  if (answer.httpStatus == 412 && answer.serviceError().code == kHasAnotherSpace)
    return SharedUrl(ZuCatSyncStatus::syncNowP(catalog)->mapDataP(
        [catalog = Ref(&catalog), item] { return createP(*catalog, item, /*isRetry=*/true); }));
  if (answer.httpStatus != 201) return Outcome::error("share_failed");

  const Words& words = wordsFor(item);
  catalog.docStore().setServerValueP(
      words.membershipType, made.membership,
      {{words.kind, Table{{"_id", item.id}}}, {"space", Table{{"_id", made.space}}}});
  return SharedUrl(HxZuDownloadTask::reloadDocumentP(downloadContext(catalog), Document::kSpace,
                                                     urlOf(catalog, made.space))
                       ->mapDataP([catalog = Ref(&catalog), made] {
                         return linkP(*catalog, made.space)->mapDataP([made](Value link) {
                           if (!link.isText()) return Outcome::error("share_failed");
                           return Outcome::data(made.space, link, true);
                         });
                       }));
}

SharedUrl createP(Catalog& catalog, const Item& item, bool isRetry) {
  return SharedUrl(
      withPlaceP(catalog, item, [=](Catalog& catalog, const Place& place) -> SharedUrl {
        if (!place.space.empty())
          return SharedUrl(linkP(catalog, place.space)->mapDataP([place](Value link) {
            return Outcome::data(place.space, link, false);
          }));
        if (isRetry) return Outcome::error("share_failed");

        const Words& words = wordsFor(item);
        const Place made{uuidInLowercaseHex(), uuidInLowercaseHex()};
        const Table body{
            {"download", false},
            {"private", false},
            {"resources", Table::list({Table{{"type", words.kind},
                                             {"_id", item.id},
                                             {words.membershipKey, made.membership}}})}};
        return SharedUrl(
            catalog.zuUser()
                .putP(urlOf(catalog, made.space), LkJsonEncoder::encodeZuUploadJson(body),
                      {.requestHeaders = {{"If-None-Match", item.id},
                                          {"Content-Type", "application/json"},
                                          {"Accept", "application/json"}},
                       .returnHttpErrorsAsData = true})
                ->mapDataP([catalog = Ref(&catalog), item, made](Ref<DataBlob> body, Table info) {
                  return takeAnswer(*catalog, item, made, ServiceAnswer({body, info}));
                }));
      }));
}

Running<std::string> shareP(Catalog& catalog, const Item& item,
                            std::optional<std::string> subtype) {
  auto share = [=](Catalog& catalog, const Place& place) -> Promise<std::string> {
    if (!place.space.empty()) return Outcome::data(place.space);
    const Words& words = wordsFor(item);
    const Place made{uuidInLowercaseHex(), uuidInLowercaseHex()};
    const Table local{{words.itemKey, Uuid(item.id).text()},
                      {words.membershipKey, made.membership}};
    return writeP(catalog, Document::kSpace, made.space,
                  {{"_localOnly", Table{{words.kind, local}}},
                   {"download", true},
                   {"private", false},
                   {"subtype", subtype}})
        ->mapDataP([=, catalog = Ref(&catalog)] {
          return writeP(
              *catalog, words.membershipType, made.membership,
              {{"space", Table{{"_id", made.space}}}, {words.kind, Table{{"_id", item.id}}}});
        })
        ->mapDataP([made] { return made.space; });
  };
  return Promise<std::string>(inTurnP(catalog, item, share));
}

Running<void> unshareP(Catalog& catalog, const Item& item) {
  auto unshare = [item](Catalog& catalog, const Place& place) -> Promise<void> {
    if (place.space.empty())
      return Outcome::error(std::string(wordsFor(item).kind) + " is not shared");
    return catalog.docStore().applyOverlaysP(deletionsOf(item, place, "overlay"));
  };
  return Promise<void>(inTurnP(catalog, item, unshare));
}

Promise<void> unshareAndWaitP(Catalog& catalog, const Item& item) {
  return Promise<void>(
      withPlaceP(catalog, item, [item](Catalog& catalog, const Place& place) -> Promise<void> {
        if (place.space.empty()) return Outcome::data(true);
        return Promise<void>(catalog.zuUser()
                                 .getP(urlOf(catalog, place.space),
                                       {.requestMethod = "DELETE", .returnHttpErrorsAsData = true})
                                 ->mapDataP([=, catalog = Ref(&catalog)](Ref<DataBlob> body,
                                                                         Table info) -> Resolution {
                                   if (!ServiceAnswer({body, info}).isDeleted())
                                     return Outcome::error("cannot unshare");
                                   // The space, too: one that the service doesn't have yet would
                                   // else be sent.
                                   return catalog->docStore()
                                       .setServerValuesP(deletionsOf(item, place, "value"))
                                       ->mapDataP([] { return true; });
                                 }));
      }));
}

Behavior<Value> spaceIdB(Catalog& catalog, const Item& item) {
  return firstValueB(catalog.indexStore().queryB(wordsFor(item).lookUp, {item.id}), 1);
}

Promise<Value> spaceIdP(Catalog& catalog, const Item& item) {
  return catalog.indexStore().queryP(wordsFor(item).lookUp, {item.id})->mapDataP([](Rows rows) {
    return rows[0].value(1);
  });
}

Behavior<bool> isSharedB(Catalog& catalog, const Item& item) {
  return spaceIdB(catalog, item)->closingMapB([](Value space) { return space.isText(); });
}

Promise<bool> isSharedP(Catalog& catalog, const Item& item) {
  return spaceIdP(catalog, item)
      ->mapDataP([](Value space) { return space.isText(); })
      ->runUntilDoneP();
}

Behavior<Value> sharedUrlB(Catalog& catalog, const Item& item) {
  return spaceIdB(catalog, item)
      ->closingMapSwitchB([catalog = Weak(&catalog)](Value space) -> Behavior<Value> {
        Ref<Catalog> open = catalog.lock();
        if (!space.isText() || !open) return Behavior<Value>(LkReactive::constantB());
        return open->docStore().docValueB(Document::kSpace, space.text())->mapB([](Value document) {
          return linkIn(document);
        });
      });
}

Promise<Value> sharedUrlP(Catalog& catalog, const Item& item, Link which) {
  if (which == Link::onceThere)
    return LkReactivePromiseBridge::behaviorToPromise(sharedUrlB(catalog, item),
                                                      [](Value link) { return link.isText(); });
  return Promise<Value>(
      withPlaceP(catalog, item, [](Catalog& catalog, const Place& place) -> Promise<Value> {
        if (place.space.empty()) return Outcome::data(Value());
        return linkP(catalog, place.space);
      }));
}

}  // namespace

Running<std::string> ZuCatSharing::shareAssetP(Catalog& catalog, Text id,
                                               std::optional<std::string> subtype) {
  return shareP(catalog, asset(id), std::move(subtype));
}
Running<std::string> ZuCatSharing::shareAlbumP(Catalog& catalog, Text id,
                                               std::optional<std::string> subtype) {
  return shareP(catalog, album(id), std::move(subtype));
}

Running<void> ZuCatSharing::unshareAssetP(Catalog& catalog, Text id) {
  return unshareP(catalog, asset(id));
}
Running<void> ZuCatSharing::unshareAlbumP(Catalog& catalog, Text id) {
  return unshareP(catalog, album(id));
}

SharedUrl ZuCatSharing::createSharedAssetUrlP(Catalog& catalog, Text id) {
  return createP(catalog, asset(id), /*isRetry=*/false);
}
SharedUrl ZuCatSharing::createSharedAlbumUrlP(Catalog& catalog, Text id) {
  return createP(catalog, album(id), /*isRetry=*/false);
}

Promise<void> ZuCatSharing::unshareAssetAndWaitP(Catalog& catalog, Text id) {
  return unshareAndWaitP(catalog, asset(id));
}
Promise<void> ZuCatSharing::unshareAlbumAndWaitP(Catalog& catalog, Text id) {
  return unshareAndWaitP(catalog, album(id));
}

Behavior<bool> ZuCatSharing::isAssetSharedB(Catalog& catalog, Text id) {
  return isSharedB(catalog, asset(id));
}
Behavior<bool> ZuCatSharing::isAlbumSharedB(Catalog& catalog, Text id) {
  return isSharedB(catalog, album(id));
}

Promise<bool> ZuCatSharing::isAssetSharedP(Catalog& catalog, Text id) {
  return isSharedP(catalog, asset(id));
}
Promise<bool> ZuCatSharing::isAlbumSharedP(Catalog& catalog, Text id) {
  return isSharedP(catalog, album(id));
}

Behavior<Value> ZuCatSharing::sharedAssetUrlB(Catalog& catalog, Text id) {
  return sharedUrlB(catalog, asset(id));
}
Behavior<Value> ZuCatSharing::sharedAlbumUrlB(Catalog& catalog, Text id) {
  return sharedUrlB(catalog, album(id));
}

Promise<Value> ZuCatSharing::sharedAssetUrlP(Catalog& catalog, Text id, Link which) {
  return sharedUrlP(catalog, asset(id), which);
}
Promise<Value> ZuCatSharing::sharedAlbumUrlP(Catalog& catalog, Text id, Link which) {
  return sharedUrlP(catalog, album(id), which);
}

Behavior<Value> ZuCatSharing::albumSpaceIdB(Catalog& catalog, Text id) {
  return spaceIdB(catalog, album(id));
}
Promise<Value> ZuCatSharing::albumSpaceIdP(Catalog& catalog, Text id) {
  return spaceIdP(catalog, album(id));
}

}  // namespace talvo
