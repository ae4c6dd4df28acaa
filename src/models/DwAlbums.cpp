/*
 * Gives a library's model the sub-models for listing, creating, filling and sharing albums. Work
 * in several steps runs as a coroutine over `createP`, the catalog's functions and `shareP`, and a
 * step that fails posts its own error through AlbumErrors. The lambdas hold a Ref to the catalog,
 * which keeps it alive as long as they exist.
 */
#include "models/DwAlbums.h"

#include "catalog/ZuCatAlbums.h"
#include "catalog/ZuCatSharing.h"
#include "models/TalAlbumsModel.h"
#include "models/TalPhotoActions.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

constexpr auto kNewer = AlbumErrors::Generation::newer;

// A name of nothing but spaces fails with InvalidName without reaching the catalog. Both paths
// meet in `observeP`, so the user is told in either case, and the caller still gets the failure.
Promise<std::string> createP(Catalog& catalog, const std::string& name) {
  const std::string trimmed = LkStringUtils::trim(name);
  const Promise<std::string> created = trimmed.empty()
                                           ? Promise<std::string>(Outcome::error("InvalidName"))
                                           : ZuCatAlbums::createAlbumP(catalog, trimmed);
  return created->observeP(AlbumErrors::reportIfError_createAlbum(trimmed));
}
Promise<std::string> shareP(Catalog& catalog, const std::string& album) {
  return ZuCatSharing::shareAlbumP(catalog, album)
      ->observeP(AlbumErrors::reportIfError_enableSharing());
}

/// Creates an album, adds photos to it and shares it. Resolves with its id. If one of the later
/// steps fails, the user is told, but the promise succeeds.
Running<std::string> createAndShareP(Catalog& catalog, std::string name, bool isShared,
                                     Table assetIds) {
  // A failure here ends the coroutine, as there is no album to fill or share.
  const std::string album = co_await createP(catalog, name);
  // `settled` turns a failure into a plain outcome, so `co_await` doesn't throw and the sharing
  // below still goes ahead.
  if (!assetIds.empty())
    static_cast<void>(co_await settled(ZuCatAlbums::addAssetsToAlbumP(catalog, album, assetIds)
                                           ->observeP(AlbumErrors::reportIfError_addAssets())));
  if (isShared) static_cast<void>(co_await settled(shareP(catalog, album)));
  co_return album;
}

/// Returns a name such as "Shared May 2, 2012 8:07 AM". Adds the seconds if there is an album with
/// this name.
std::string nameForSharing(const Table& albums) {
  auto named = [](LkDate::DateStyle time) {
    return fromZString(
        "$$$/Library/Actions/Share/DefaultAlbumName=Shared ^1",
        LkDate::politeDateFromTimestamp(LkDate::formatDateTimeAsLocal(LkDate::timeNow()),
                                        LkDate::DateStyle::kMedium, time));
  };
  const std::string name = named(LkDate::DateStyle::kShort);
  // A second share within the same minute would get the same name. The name with seconds isn't
  // compared again; if it is taken too, `createP` reports that.
  for (const Value& album : albums.items())
    if (album.table()["name"] == name) return named(LkDate::DateStyle::kMedium);
  return name;
}

/// Shares photos as a new album, and resolves with its id. Stops at the first step that fails.
Running<std::string> shareAsAlbumP(Catalog& catalog, Table assetIds) {
  // There is no name yet at this point, so an error from loading the albums is posted with an
  // empty album title.
  const std::string name = nameForSharing(
      co_await ZuCatAlbums::albumsP(catalog)->observeP(AlbumErrors::reportIfError_createAlbum("")));
  const std::string album = co_await createP(catalog, name);
  // Awaited without `settled`, unlike in `createAndShareP`: if the photos can't be added, the
  // album isn't shared and the promise fails. The error posted is the one for creating an album.
  co_await ZuCatAlbums::addAssetsToAlbumP(catalog, album, assetIds)
      ->observeP(AlbumErrors::reportIfError_createAlbum(name));
  co_await shareP(catalog, album);
  co_return album;
}

void addAlbumCreation(ModelMembers& model, const Ref<Catalog>& catalog) {
  model.onOpen("albumsViewModel", "lists the albums by name, and can create and change them",
               [catalog] {
                 auto albums = TalAlbumsModel::makeAlbumsViewModel(catalog, kNewer);
                 // The list of albums offers the same creation models as the library, itself
                 // included. This nested call only runs when a screen opens the list, so the
                 // recursion goes one level deeper per opening.
                 addAlbumCreation(*albums, catalog);
                 return albums;
               });
  model.onOpen("createAlbumAndShareP(name, isShared, assetIds)",
               "creates an album with these photos, can share it, and returns its id",
               [catalog](const std::string& name, bool isShared, const Table& assetIds) {
                 return createAndShareP(*catalog, name, isShared, assetIds);
               });
  model.onOpen("photoAddToNewAlbum", "for creating an album with photos", [catalog] {
    auto picker = make<HxModel>(
        LkReactive::tableB(Table{{"existingAlbumNames", TalAlbumsModel::albumNamesB(*catalog)}}));
    picker->onOpen("albumSettingsViewModel(albumId)", "an album's settings: its name and web link",
                   [catalog](const std::string& albumId) {
                     return TalAlbumsModel::makeAlbumsSettingsViewModel(catalog, albumId, kNewer);
                   });
    picker->onOpen("createAndShareUniquelyNamedAlbum(assetIds)",
                   "shares photos as a new album named after the time; returns its id",
                   [catalog](const Table& assetIds) { return shareAsAlbumP(*catalog, assetIds); });
    return picker;
  });
  model.onOpen("photoAddToExistingAlbum(assetIds)", "for adding these photos to an album",
               [catalog](const Table& assetIds) {
                 return TalPhotoActions::photoAddToExistingAlbum(catalog, assetIds);
               });
}

}  // namespace

void DwAlbums::addTo(HxModel& library, const Ref<Catalog>& catalog) {
  // The library also has the sub-models of its list of albums.
  ModelMembers list;
  TalAlbumsModel::addAlbumOperations(list, catalog, kNewer);
  addAlbumCreation(list, catalog);
  // Has to come before the merge, which would otherwise move this entry into the library's models.
  list.models.erase("deleteAlbum");
  // An entry that the library already has under the same name stays as it is. Only sub-models are
  // moved; other members of the list are not.
  library.models.merge(list.models);
  library.onOpen("albumList", "lists the albums, the last changed first",
                 [catalog] { return ZuCatAlbums::albumsDateSortedB(*catalog); });
}

}  // namespace talvo
