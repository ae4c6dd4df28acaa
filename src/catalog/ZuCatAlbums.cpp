#include "catalog/ZuCatAlbums.h"

#include <set>

#include "catalog/ChangeQueue.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatSharing.h"
#include "core/HxArguments_uuid.h"
#include "documents/AlbumFields.h"
#include "documents/AssetFields.h"
#include "reactive/LkReactiveTimer.h"
#include "reactive/SharedBehavior.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using Text = std::string_view;

constexpr size_t kAtOnce = 100;  // edits in one transaction

struct State {
  SharedBehavior<Table> byDate;
  SharedBehavior<Table> byCaptureDate;
  SharedBehavior<Table> smart;
  ChangeQueue changes;
};

template <class F>
AnyPromise inTurnP(Catalog& catalog, F change) {
  return catalog.state<State>().changes.addP(std::move(change));
}

void checkText(Text text, const char* operation, const char* what) {
  if (text.empty())
    throw Error("ZuCatalogService:" + std::string(operation) + ": The " + what +
                " must be a non-empty string");
}

Table edit(Text type, Text id, const Table& overlay) {
  // The service would never take a document with another id, and whatever waits behind it.
  return {{"docType", type}, {"docId", Uuid(id).text()}, {"overlay", overlay}};
}
Promise<void> changeAlbumP(Catalog& catalog, Text albumId, const Table& overlay) {
  return catalog.docStore().applyOverlayToDocumentP(edit(Document::kAlbum, albumId, overlay));
}
/// An overlay with which the album counts as changed now.
Table touched(Table overlay = {}) {
  AlbumFields::localUpdateTime.set(overlay, LkDate::timeInIso8601Format());
  return overlay;
}

/// Carries out any number of edits, a hundred at a time; the first failure ends it.
Promise<void> applyAllP(Catalog& catalog, const std::vector<Table>& edits) {
  Table groups;
  Table group;
  for (const Table& edit : edits) {
    group.append(edit);
    if (group.length() == kAtOnce) groups.append(std::exchange(group, Table()));
  }
  if (group.length() > 0) groups.append(group);
  return Promise<void>(LkPromises::allP(
      [catalog = Ref(&catalog)](Table group) { return catalog->docStore().applyOverlaysP(group); },
      groups));
}

Log& log() { return LkLogging::log("ZuCatalogService :: albums "); }

std::string favoritesOf(Catalog& catalog) { return "favorites" + catalog.zuUserId(); }

template <class F>
Behavior<Table> listB(const Behavior<Rows>& rows, const char* message, F entry) {
  return mapRowsB<Table>(rows, [=](const std::optional<Rows>& rows) {
    Table list;
    for (Row row : rows.value_or(Rows())) list.append(entry(row));
    log().debug(message, list);
    return list;
  });
}

/// Goes on unless another album has the name.
template <class F>
auto ifNameIsFreeP(Catalog& catalog, Text name, Text ownId, ZuCatAlbums::Duplicates duplicates,
                   F next) {
  return catalog.indexStore()
      .queryP("SELECT 1 FROM albums WHERE nameLC == ? AND id != ? LIMIT 1",
              {LkStringUtils::lower(name), ownId})
      ->mapP([next, isFree = duplicates ==
                             ZuCatAlbums::Duplicates::allowed](const Outcome& found) -> Resolution {
        const bool isTaken = found.isData() && !Parameter<Rows>::read(found[0]).empty();
        if (isTaken && !isFree) return Outcome::error("NameExists");
        return next();
      });
}

/// The memberships of an album, by the ids of their assets, among those asked for.
Promise<Rows> membershipsP(Catalog& catalog, Text albumId, const Table& assetIds) {
  return catalog.indexStore().queryP(
      "SELECT album_asset.assetId, album_asset.docId FROM album_asset INNER JOIN TEMP_ids ON "
      "album_asset.assetId == TEMP_ids.docId WHERE albumId == ?",
      {albumId}, assetIds);
}

template <class F>
AnyPromise ifAlbumExistsP(Catalog& catalog, Text albumId, F next) {
  return ZuCatAlbums::isValidAlbumP(catalog, albumId)->mapDataP([next](bool exists) -> Resolution {
    if (!exists) return Outcome::error("invalidAlbum");
    return next();
  });
}

Promise<void> removeFavoritesP(Catalog& catalog, const Table& assetIds) {
  Table mine{{catalog.zuUserId(), Table{{"_delete", true}}}};
  return catalog.docStore().applyOverlayToDocumentP({{"docType", Document::kAsset},
                                                     {"docIds", assetIds},
                                                     {"overlay", Table{{"favorites", mine}}}});
}

}  // namespace

// Albums.

Running<std::string> ZuCatAlbums::createAlbumP(Catalog& catalog, Text name, Duplicates duplicates) {
  checkText(name, "createAlbumP", "album name");
  const std::string id = LkIdGenerator::uuidInLowercaseHex();
  Table album = touched({{"name", name}});
  return Promise<std::string>(
      inTurnP(catalog, [=, catalog = Ref(&catalog), name = std::string(name)] {
        return AnyPromise(ifNameIsFreeP(*catalog, name, id, duplicates, [=] {
          return changeAlbumP(*catalog, id, album)->mapDataP([id] { return id; });
        }));
      }));
}

Running<void> ZuCatAlbums::renameAlbumP(Catalog& catalog, Text albumId, Text name,
                                        Duplicates duplicates) {
  checkText(albumId, "renameAlbumP", "albumId");
  checkText(name, "renameAlbumP", "album name");
  Table overlay = touched({{"name", name}});
  auto rename = [=, catalog = Ref(&catalog), id = std::string(albumId), name = std::string(name)] {
    return AnyPromise(ifNameIsFreeP(*catalog, name, id, duplicates, [=] {
                        return changeAlbumP(*catalog, id, overlay);
                      })->mapP([name](const Outcome& outcome) {
      const bool isTaken = outcome.isError() && outcome.message() == "NameExists";
      return isTaken ? Outcome::error("NameExists", name) : outcome;
    }));
  };
  return Promise<void>(inTurnP(catalog, rename));
}

Running<void> ZuCatAlbums::touchAlbumP(Catalog& catalog, Text albumId) {
  checkText(albumId, "touchAlbumP", "albumId");
  return changeAlbumP(catalog, albumId, touched());
}

Promise<void> ZuCatAlbums::deleteAlbumP(Catalog& catalog, Text albumId) {
  checkText(albumId, "deleteAlbumP", "albumId");
  return Promise<void>(ZuCatSharing::unshareAlbumP(catalog, albumId)
                           ->mapP([catalog = Ref(&catalog), id = std::string(albumId)](
                                      const Outcome&) {  // most albums aren't shared
                             return changeAlbumP(*catalog, id, {{"_deleted", true}});
                           }))
      ->runUntilDoneP();
}

// What is in them.

Running<Table> ZuCatAlbums::addAssetsToAlbumP(Catalog& catalog, Text albumId,
                                              const Table& assetIds) {
  auto add = [catalog = Ref(&catalog), id = std::string(albumId), assetIds](Rows members) {
    std::set<Text> known;
    for (Row row : members) known.insert(row.text(0));
    Table added;
    std::vector<Table> edits;
    for (const Value& asset : assetIds.items()) {
      if (!known.insert(asset.text()).second) continue;
      added.append(asset);
      edits.push_back(edit(
          Document::kAlbumAsset, LkIdGenerator::uuidInLowercaseHex(),
          {{"album", Table{{"_id", id}}}, {"asset", Table{{"_id", Uuid(asset.text()).text()}}}}));
    }
    return applyAllP(*catalog, edits)->mapDataP([=] {
      touchAlbumP(*catalog, id);
      return added;
    });
  };
  return Promise<Table>(inTurnP(catalog, [=, catalog = Ref(&catalog), id = std::string(albumId)] {
    return ifAlbumExistsP(*catalog, id, [=] {
      return AnyPromise(membershipsP(*catalog, id, assetIds)->mapDataP(add));
    });
  }));
}

Promise<void> ZuCatAlbums::removeAssetsFromAlbumP(Catalog& catalog, Text albumId,
                                                  const Table& assetIds) {
  if (albumId == favoritesOf(catalog)) return removeFavoritesP(catalog, assetIds);
  auto remove = [catalog = Ref(&catalog), id = std::string(albumId)](Rows members, Value album) {
    std::vector<Table> edits;
    std::set<Text> removed;
    // All of them: several devices may have added the same photo.
    for (auto [asset, membership] : members.as<Text, Text>()) {
      Table overlay{{"_deleted", true}};
      // The upload has to know what the membership was.
      AlbumAssetFields::localAlbum.set(overlay, id);
      AlbumAssetFields::localAsset.set(overlay, asset);
      edits.push_back(edit(Document::kAlbumAsset, membership, overlay));
      removed.insert(asset);
    }
    Table change = touched();
    const Table document = album.isTable() ? album.table() : Table();
    if (auto cover = AlbumFields::cover.in(document); cover && removed.contains(*cover))
      change.set("cover", Table{{"_delete", true}});
    edits.push_back(edit(Document::kAlbum, id, change));
    return applyAllP(*catalog, edits);
  };
  return Promise<void>(inTurnP(catalog, [=, catalog = Ref(&catalog), id = std::string(albumId)] {
    return ifAlbumExistsP(*catalog, id, [=]() -> AnyPromise {
      return membershipsP(*catalog, id, assetIds)->mapDataP([=](Rows members) {
        return catalog->docStore().docValueOnceP(Document::kAlbum, id)->mapDataP([=](Value album) {
          return remove(members, album);
        });
      });
    });
  }));
}

// Lists.

Behavior<Table> ZuCatAlbums::albumsDateSortedB(Catalog& catalog) {
  return catalog.state<State>().byDate.get([&] {
    return listB(
        catalog.indexStore().queryB(
            "SELECT id, name, max( ifnull( albums.updateTimeStamp, 0 ), ifnull( localTimeStamp, 0 "
            "), ifnull( ( SELECT max( updateTimeStamp ) FROM album_asset WHERE albumId == "
            "albums.id "
            "), 0 ), ifnull( ( SELECT max( updateTimeStamp ) FROM space_album WHERE albumId == "
            "albums.id ), 0 ) ) AS latest FROM albums ORDER BY latest DESC"),
        "Albums date sorted: %s", [](Row row) {
          return Table{
              {"id", row.value(0)}, {"name", row.value(1)}, {"updateTimeStamp", row.value(2)}};
        });
  });
}

Behavior<Table> ZuCatAlbums::albumsCaptureDateSortedB(Catalog& catalog) {
  return catalog.state<State>().byCaptureDate.get([&] {
    return listB(catalog.indexStore().queryB(
                     "SELECT id, name, albums.updateTimeStamp, ( SELECT max( captureDate ) FROM "
                     "album_asset INNER JOIN coreInfo ON album_asset.assetId == coreInfo.docId "
                     "WHERE albumId == albums.id ) AS latest FROM albums ORDER BY ifnull( latest, "
                     "albums.updateTimeStamp ) DESC"),
                 "Albums sorted by max captureDate: %s", [](Row row) {
                   return Table{{"id", row.value(0)},
                                {"name", row.value(1)},
                                {"updateTimeStamp", row.value(2)},
                                {"captureDate", row.value(3)}};
                 });
  });
}

Promise<Table> ZuCatAlbums::albumsP(Catalog& catalog) {
  return catalog.indexStore().queryP("SELECT id, name FROM albums")->mapDataP([](Rows rows) {
    Table albums;
    for (Row row : rows) albums.append(Table{{"id", row.value(0)}, {"name", row.value(1)}});
    log().debug("AlbumsP: %s", albums);
    return albums;
  });
}

Behavior<Table> ZuCatAlbums::smartAlbumsB(Catalog& catalog) {
  return catalog.state<State>().smart.get([&] {
    return Behavior<Table>(LkReactive::constantB({Table::list({Table{
        {"id", favoritesOf(catalog)},
        {"name", HxZString::fromZString("$$$/SourceList/SmartAlbums/Favorites=My Favorites")}}})}));
  });
}

// One album.

Behavior<Value> ZuCatAlbums::getAlbumNameB(Catalog& catalog, Text albumId) {
  if (albumId == favoritesOf(catalog))
    return Behavior<Value>(
        LkReactive::constantB({smartAlbumsB(catalog)->valueNow().table()[1].table()["name"]}));
  return albumNameForIdB(catalog, albumId);
}

Behavior<Value> ZuCatAlbums::albumNameForIdB(Catalog& catalog, Text albumId) {
  return firstValueB(
      catalog.indexStore().queryB("SELECT name FROM albums WHERE id == ?", {albumId}));
}

Promise<std::string> ZuCatAlbums::albumNameForIdP(Catalog& catalog, Text albumId) {
  return Promise<std::string>(catalog.indexStore()
                                  .queryP("SELECT name FROM albums WHERE id == ?", {albumId})
                                  ->mapDataP([](Rows rows) {
                                    return rows.empty() ? Outcome::error("noSuchAlbum")
                                                        : Outcome::data(rows[0].value(0));
                                  }));
}

Promise<bool> ZuCatAlbums::isValidAlbumP(Catalog& catalog, Text albumId) {
  return catalog.indexStore()
      .queryP("SELECT 1 FROM albums WHERE id == ?", {albumId})
      ->mapDataP([](Rows rows) { return !rows.empty(); });
}

Behavior<bool> ZuCatAlbums::isValidAlbumB(Catalog& catalog, Text albumId) {
  return mapRowsB<bool>(
      catalog.indexStore().queryB("SELECT 1 FROM albums WHERE id == ?", {albumId}),
      [](const std::optional<Rows>& rows) { return rows && !rows->empty(); });
}

Behavior<Value> ZuCatAlbums::albumCoverImageB(Catalog& catalog, Text albumId) {
  const std::string id(Uuid(albumId).text());
  return catalog.docStore()
      .fieldValueB(Document::kAlbum, id, AlbumFields::cover.path())
      ->closingMapSwitchB([catalog = Weak(&catalog), id](Value cover) -> Behavior<Value> {
        Ref<Catalog> open = catalog.lock();
        if (!open) return Behavior<Value>(LkReactive::constantB());
        // Until it is known, it isn't that there is none.
        const AnyBehavior asset =
            open->indexStore()
                .queryB(
                    "SELECT assetId FROM album_asset INNER JOIN coreInfo ON album_asset.assetId == "
                    "coreInfo.docId WHERE albumId == ? ORDER BY assetId == ? DESC, captureDate "
                    "DESC LIMIT 1",
                    {id, cover.isText() ? cover : ""})
                ->closingMapB([](const Rows& answer) { return answer[0].value(0); });
        return Behavior<Value>(asset->calmB(LkReactiveTimer::LATER));
      });
}

Promise<void> ZuCatAlbums::setAlbumCoverImageP(Catalog& catalog, Text albumId, Text assetId) {
  Table overlay;
  AlbumFields::cover.set(overlay, Uuid(assetId).text());
  return changeAlbumP(catalog, Uuid(albumId), overlay);
}

}  // namespace talvo
