/*
 * Reads album names, lists and covers with SQL on the index, and writes changes as edits to
 * documents. Creating or renaming an album and adding or removing its photos go through one queue,
 * because each of them first asks the index and then writes what the answer allows. Touching,
 * deleting and choosing a cover don't need such an answer and write without queueing. The lists
 * live in the catalog's state, so that their callers share them. The favorites aren't an album
 * document, so functions that accept their id must branch off before they reach the queue or the
 * index.
 */
#include "catalog/ZuCatAlbums.h"

#include <set>

#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatSharing.h"
#include "core/HxArguments_uuid.h"
#include "documents/AlbumFields.h"
#include "reactive/ChangeQueue.h"
#include "reactive/LkReactiveTimer.h"
#include "reactive/SharedBehavior.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using CatalogDocuments::editOf;
using CatalogDocuments::editP;
using ZuCatAlbums::Duplicates;
using Text = std::string_view;

// Without `changes`, two calls that create "Norway" at the same time could both find the name
// free, and both write an album.
struct State {
  SharedBehavior<Table> byDate, byCaptureDate, smart;
  ChangeQueue changes;
};

/// Calls `change` with the catalog and the arguments, after all earlier changes.
template <class F, class... T>
auto enqueueP(Catalog& catalog, F change, T... arguments) {
  // The change may start long after the caller has returned, so the closure holds the arguments by
  // value. A string view could point to freed text by then, which is why callers turn each `Text`
  // into a std::string first.
  return catalog.state<State>().changes.addP(
      [=, catalog = Ref(&catalog)] { return change(*catalog, arguments...); });
}

// Throws from the public function itself, before anything is queued or written. The caller gets an
// exception here, not a promise that fails.
void checkText(Text text, const char* operation, const char* what) {
  if (text.empty())
    throw Error("ZuCatalogService:" + std::string(operation) + ": The " + what +
                " must be a non-empty string");
}

/// Adds the present time to an overlay as the time of the album's last change.
Table touched(Table overlay = {}) {
  // The time joins the entries that are already in the overlay, so a new name and its time are
  // written as one edit.
  AlbumFields::localUpdateTime.set(overlay, LkDate::timeInIso8601Format());
  return overlay;
}

Log& log() { return LkLogging::log("ZuCatalogService :: albums "); }

// `smartAlbumsB` lists this id, and other functions compare against it to recognise the favorites.
// For the user id "abc" it is "favoritesabc".
std::string favoritesOf(Catalog& catalog) { return "favorites" + catalog.zuUserId(); }

/// Returns a list of albums that all callers share. The query is slow, since it reads all album
/// memberships. So it ends when nobody shows the list any more. When the list is shown again, it
/// starts with the last answer from the cache.
template <class F>
Behavior<Table> listB(Catalog& catalog, SharedBehavior<Table>& shared, const char* sql,
                      const char* message, F entry) {
  // Captures by value, since it runs again for each new answer, after `listB` has returned. Before
  // the first answer there are no rows, which gives an empty list.
  auto listOf = [=](const std::optional<Rows>& rows) {
    Table list;
    for (Row row : rows.value_or(Rows())) list.append(entry(row));
    log().debug(message, list);
    return list;
  };
  return shared.get(
      [&] {
        // The text of the query is also its cache key, so the two lists can't start with each
        // other's rows.
        return mapRowsB<Table>(catalog.indexStore().queryB(sql, {}, {.cacheKey = sql}), listOf);
      },
      /*autoClose=*/true);
}

// Expects the name in lower case: "ITALY" is looked up as "italy". Leaving out the album's own id
// lets an album keep its name or change only its case.
constexpr const char* kOfThisName = "SELECT 1 FROM albums WHERE nameLC == ? AND id != ? LIMIT 1";

/// Resolves with whether an album other than `ownId` has this name.
Promise<bool> isTakenP(Catalog& catalog, std::string name, std::string ownId) {
  // A failed query counts as "not taken", so creating or renaming goes on without an answer from
  // the index.
  const Outcome found = co_await settled(
      catalog.indexStore().queryP(kOfThisName, {LkStringUtils::lower(name), ownId}));
  co_return found.isData() && !Parameter<Rows>::read(found[0]).empty();
}

// Awaiting the error outcome ends this coroutine with "invalidAlbum", and with it the one that
// awaits it. So callers can go on as if the album exists.
Promise<void> checkExistsP(Catalog& catalog, std::string albumId) {
  const bool exists = co_await ZuCatAlbums::isValidAlbumP(catalog, albumId);
  if (!exists) co_await Outcome::error("invalidAlbum");
}

// CROSS JOIN makes SQLite look up each id. Otherwise it goes through all ids for each photo in the
// album.
constexpr const char* kMemberships = R"(
    SELECT assetId, album_asset.docId FROM TEMP_ids
    CROSS JOIN album_asset ON assetId == TEMP_ids.docId
    WHERE albumId == ?)";

// These changes run one after another.

Promise<std::string> createP(Catalog& catalog, std::string name, Duplicates duplicates) {
  // Asks even if duplicates are allowed, and then ignores the answer.
  const bool isTaken = co_await isTakenP(catalog, name, "");
  if (isTaken && duplicates == Duplicates::refused) co_return Outcome::error("NameExists");
  const std::string id = LkIdGenerator::uuidInLowercaseHex();
  co_await editP(catalog, Document::kAlbum, id, touched({{"name", name}}));
  co_return id;
}

Promise<void> renameP(Catalog& catalog, std::string albumId, std::string name,
                      Duplicates duplicates) {
  const bool isTaken = co_await isTakenP(catalog, name, albumId);
  // The error carries the refused name as a third part, unlike the one from `createP`.
  if (isTaken && duplicates == Duplicates::refused) co_await Outcome::error("NameExists", name);
  co_await editP(catalog, Document::kAlbum, albumId, touched({{"name", name}}));
}

// `known` starts with the photos already in the album and grows with each one added, so it also
// catches ids that occur twice in `assetIds`. With a in the album, [a, b, b] skips a, adds b once,
// and resolves with [b].
Promise<Table> addP(Catalog& catalog, std::string albumId, Table assetIds) {
  co_await checkExistsP(catalog, albumId);
  const Rows members = co_await catalog.indexStore().queryP(kMemberships, {albumId}, assetIds);
  // Holds views into `members` and `assetIds`, which must both outlive it.
  std::set<Text> known;
  for (Row row : members) known.insert(row.text(0));
  Table added, edits;
  for (const Value& asset : assetIds.items()) {
    if (!known.insert(asset.text()).second) continue;
    added.append(asset);
    edits.append(ZuCatAlbums::additionOf(asset.text(), albumId));
  }
  co_await catalog.docStore().applyOverlaysP(edits);
  // Isn't awaited: the result doesn't wait for the album's new time. This also runs if no photo
  // was new.
  ZuCatAlbums::touchAlbumP(catalog, albumId);
  co_return added;
}

Promise<void> removeP(Catalog& catalog, std::string albumId, Table assetIds) {
  co_await checkExistsP(catalog, albumId);
  // A photo may have several memberships, if several devices have added it. Deletes all of them.
  const Rows members = co_await catalog.indexStore().queryP(kMemberships, {albumId}, assetIds);
  Table edits;
  std::set<Text> removed;
  // Makes one edit per membership, not per photo: a photo with two memberships gives two edits,
  // but one entry in `removed`.
  for (auto [asset, membership] : members.as<Text, Text>()) {
    Table overlay{{"_deleted", true}};
    // The upload of a deleted membership needs both ids.
    AlbumAssetFields::localAlbum.set(overlay, albumId);
    AlbumAssetFields::localAsset.set(overlay, asset);
    edits.append(editOf(Document::kAlbumAsset, membership, overlay));
    removed.insert(asset);
  }
  const Table album = co_await CatalogDocuments::documentP(catalog, Document::kAlbum, albumId);
  Table change = touched();
  // `removed` has only photos that were found in the album, so other ids in `assetIds` leave the
  // cover alone. Once the choice is gone, `kCover` falls back to the latest photo.
  if (auto cover = AlbumFields::cover.in(album); cover && removed.contains(*cover))
    AlbumFields::cover.remove(change);
  edits.append(editOf(Document::kAlbum, albumId, change));
  co_await catalog.docStore().applyOverlaysP(edits);
}

// Ends the sharing first, while the album's document is still there, and only then marks the
// document as deleted.
Running<void> deleteP(Catalog& catalog, std::string albumId) {
  // Fails if the album isn't shared, which is no error here.
  (void)co_await settled(ZuCatSharing::unshareAlbumP(catalog, albumId));
  co_await editP(catalog, Document::kAlbum, albumId, {{"_deleted", true}});
}

// Here `_delete` stands inside a field and takes out one entry, this user's. The likes of other
// users stay. In contrast, `_deleted` in the other edits marks a whole document.
Running<void> removeFavoritesP(Catalog& catalog, const Table& assetIds) {
  Table mine{{catalog.zuUserId(), Table{{"_delete", true}}}};
  return CatalogDocuments::editPhotosP(catalog, assetIds, {{"favorites", mine}});
}

}  // namespace

// Albums.

Running<std::string> ZuCatAlbums::createAlbumP(Catalog& catalog, Text name, Duplicates duplicates) {
  checkText(name, "createAlbumP", "album name");
  return enqueueP(catalog, &createP, std::string(name), duplicates);
}

Running<void> ZuCatAlbums::renameAlbumP(Catalog& catalog, Text albumId, Text name,
                                        Duplicates duplicates) {
  checkText(albumId, "renameAlbumP", "albumId");
  checkText(name, "renameAlbumP", "album name");
  return enqueueP(catalog, &renameP, std::string(albumId), std::string(name), duplicates);
}

Running<void> ZuCatAlbums::touchAlbumP(Catalog& catalog, Text albumId) {
  checkText(albumId, "touchAlbumP", "albumId");
  return editP(catalog, Document::kAlbum, albumId, touched());
}

Running<void> ZuCatAlbums::deleteAlbumP(Catalog& catalog, Text albumId) {
  checkText(albumId, "deleteAlbumP", "albumId");
  return deleteP(catalog, std::string(albumId));
}

// The photos in albums.

Running<Table> ZuCatAlbums::addAssetsToAlbumP(Catalog& catalog, Text albumId,
                                              const Table& assetIds) {
  // The favorites have no row in `albums`, so adding photos to their id fails with "invalidAlbum".
  return enqueueP(catalog, &addP, std::string(albumId), assetIds);
}

Running<void> ZuCatAlbums::removeAssetsFromAlbumP(Catalog& catalog, Text albumId,
                                                  const Table& assetIds) {
  // Must come before the queue, since `removeP` would refuse this id as an invalid album.
  if (albumId == favoritesOf(catalog)) return removeFavoritesP(catalog, assetIds);
  return enqueueP(catalog, &removeP, std::string(albumId), assetIds);
}

// Each membership is a document with a new id of its own. Nothing here notices a second one for
// the same photo, so `addP` filters the photos before it calls this.
Table ZuCatAlbums::additionOf(Text assetId, Text albumId) {
  Table membership;
  AlbumAssetFields::album.set(membership, albumId);
  AlbumAssetFields::asset.set(membership, Uuid(assetId));
  return editOf(Document::kAlbumAsset, LkIdGenerator::uuidInLowercaseHex(), membership);
}

// Lists.

constexpr const char* kByDate = R"(
    SELECT id, name, max(
      ifnull( updateTimeStamp, 0 ),
      ifnull( localTimeStamp, 0 ),
      ifnull( ( SELECT max( updateTimeStamp ) FROM album_asset WHERE albumId == albums.id ), 0 ),
      ifnull( ( SELECT max( updateTimeStamp ) FROM space_album WHERE albumId == albums.id ), 0 )
    ) AS latest
    FROM albums ORDER BY latest DESC)";

// In SQLite, max() with several arguments is null as soon as one of them is, hence the ifnull
// around each time. For the times 5, null, 9 and null, the album gets 9.
Behavior<Table> ZuCatAlbums::albumsDateSortedB(Catalog& catalog) {
  return listB(
      catalog, catalog.state<State>().byDate, kByDate, "Albums date sorted: %s", [](Row row) {
        return Table{
            {"id", row.value(0)}, {"name", row.value(1)}, {"updateTimeStamp", row.value(2)}};
      });
}

// The inner join leaves out photos without a row in `coreInfo`. An album with only such photos has
// no `latest` and is sorted like an empty one.
constexpr const char* kByCaptureDate = R"(
    SELECT id, name, updateTimeStamp, (
      SELECT max( captureDate ) FROM album_asset
      INNER JOIN coreInfo ON assetId == coreInfo.docId
      WHERE albumId == albums.id
    ) AS latest
    FROM albums ORDER BY ifnull( latest, updateTimeStamp ) DESC)";

Behavior<Table> ZuCatAlbums::albumsCaptureDateSortedB(Catalog& catalog) {
  return listB(catalog, catalog.state<State>().byCaptureDate, kByCaptureDate,
               "Albums sorted by max captureDate: %s", [](Row row) {
                 // This `updateTimeStamp` is the album's own column, not the greatest of four
                 // times as in `albumsDateSortedB`.
                 return Table{{"id", row.value(0)},
                              {"name", row.value(1)},
                              {"updateTimeStamp", row.value(2)},
                              {"captureDate", row.value(3)}};
               });
}

// Answers once and doesn't follow later changes. The query has no ORDER BY, so callers can't rely
// on an order.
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

Behavior<std::optional<std::string>> ZuCatAlbums::getAlbumNameB(Catalog& catalog, Text albumId) {
  // Takes the name from the only record of `smartAlbumsB`. Lists in a Table count from 1, whereas
  // Rows count from 0.
  if (albumId == favoritesOf(catalog))
    return smartAlbumsB(catalog)->mapB([](Table albums) { return albums[1].table()["name"]; });
  return albumNameForIdB(catalog, albumId);
}

constexpr const char* kNameOf = "SELECT name FROM albums WHERE id == ?";

Behavior<std::optional<std::string>> ZuCatAlbums::albumNameForIdB(Catalog& catalog, Text albumId) {
  return firstValueB<std::string>(catalog.indexStore().queryB(kNameOf, {albumId}));
}

// Takes a std::string, because a coroutine goes on after its caller's text may be gone.
Promise<std::string> ZuCatAlbums::albumNameForIdP(Catalog& catalog, std::string albumId) {
  const Rows rows = co_await catalog.indexStore().queryP(kNameOf, {albumId});
  if (rows.empty()) co_return Outcome::error("noSuchAlbum");
  co_return std::string(rows[0].text(0));
}

Promise<bool> ZuCatAlbums::isValidAlbumP(Catalog& catalog, Text albumId) {
  return catalog.indexStore().queryP(kNameOf, {albumId})->mapDataP([](Rows rows) {
    return !rows.empty();
  });
}

// False can also mean that the index hasn't answered yet.
Behavior<bool> ZuCatAlbums::isValidAlbumB(Catalog& catalog, Text albumId) {
  return mapRowsB<bool>(catalog.indexStore().queryB(kNameOf, {albumId}),
                        [](const std::optional<Rows>& rows) { return rows && !rows->empty(); });
}

// The chosen cover comes first if it is in the album, then the latest photo.
constexpr const char* kCover = R"(
    SELECT assetId FROM album_asset
    INNER JOIN coreInfo ON assetId == coreInfo.docId
    WHERE albumId == ?
    ORDER BY assetId == ? DESC, captureDate DESC LIMIT 1)";

Behavior<std::optional<std::string>> ZuCatAlbums::albumCoverImageB(Catalog& catalog, Text albumId) {
  const std::string id(Uuid(albumId).text());
  // Each new choice of cover switches to a new query. There, `assetId == ?` is 1 for the chosen
  // photo and 0 for others, so descending order puts it first. If a photo of 2012 is chosen over
  // one of 2013, the older one wins until it leaves the album.
  return catalog.docStore()
      .fieldValueB(Document::kAlbum, id, AlbumFields::cover.path())
      ->closingMapSwitchB([catalog = Ref(&catalog), id](Value cover) {
        // Has no value until the index has answered: an absent value would mean that the album is
        // empty.
        return catalog->indexStore()
            .queryB(kCover, {id, cover.isText() ? cover : ""})
            ->closingMapB([](const Rows& answer) { return answer[0].value(0); })
            ->calmB(LkReactiveTimer::LATER);
      });
}

// Doesn't check that the photo is in the album. `kCover` looks only at members, so a choice from
// outside has no effect until that photo is added.
Running<void> ZuCatAlbums::setAlbumCoverImageP(Catalog& catalog, Text albumId, Text assetId) {
  Table overlay;
  AlbumFields::cover.set(overlay, Uuid(assetId));
  return editP(catalog, Document::kAlbum, albumId, overlay);
}

}  // namespace talvo
