#pragma once

// Albums and the photos in them. Two albums can't have names that are equal except for case, unless
// the caller allows it.
//
// Each user also has an album of the photos that this user likes. Its id is "favorites" followed by
// the user's id. It can be shown like any other album, and photos can be removed from it.
//
// Creating, renaming, touching or deleting an album raises an Error if its name or id is empty.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAlbums {

enum class Duplicates : bool { refused, allowed };

/// Resolves with the id of the new album. Fails with "NameExists" if the name is taken.
Running<std::string> createAlbumP(Catalog& catalog, std::string_view name,
                                  Duplicates duplicates = Duplicates::refused);
/// Fails with ("error", "NameExists", name) if another album has this name.
Running<void> renameAlbumP(Catalog& catalog, std::string_view albumId, std::string_view name,
                           Duplicates duplicates = Duplicates::refused);
/// Moves the album to the top of the list by date.
Running<void> touchAlbumP(Catalog& catalog, std::string_view albumId);
/// Deletes an album and ends its sharing. Its photos stay in the catalog.
Running<void> deleteAlbumP(Catalog& catalog, std::string_view albumId);

/// Resolves with the ids of the photos that weren't in the album before. Fails with "invalidAlbum"
/// if the album doesn't exist.
Running<Table> addAssetsToAlbumP(Catalog& catalog, std::string_view albumId, const Table& assetIds);
Running<void> removeAssetsFromAlbumP(Catalog& catalog, std::string_view albumId,
                                     const Table& assetIds);
/// Returns the edit that adds a photo to an album, to be written together with others. The photo
/// must not be in the album yet.
Table additionOf(std::string_view assetId, std::string_view albumId);

// The following are lists of albums. Each album is a record with an `id` and a `name`. The
// behaviours have an empty list until the index has answered.

/// All albums, sorted by the last change of the album, of the list of its photos, or of its web
/// link, latest first. The time of this change is in the field `updateTimeStamp`.
Behavior<Table> albumsDateSortedB(Catalog& catalog);
/// All albums, sorted by the date of the latest photo in each, latest first. This date is in the
/// field `captureDate`. An empty album has none, and is sorted by its `updateTimeStamp`.
Behavior<Table> albumsCaptureDateSortedB(Catalog& catalog);
Promise<Table> albumsP(Catalog& catalog);
/// A list with one album: that of the photos that the user likes.
Behavior<Table> smartAlbumsB(Catalog& catalog);

/// The name of an album, or of the album of photos that the user likes. Absent if there is no such
/// album.
Behavior<std::optional<std::string>> getAlbumNameB(Catalog& catalog, std::string_view albumId);
/// The name of an album; absent if there is no such album. Unlike `getAlbumNameB`, it is also
/// absent for the album of photos that the user likes.
Behavior<std::optional<std::string>> albumNameForIdB(Catalog& catalog, std::string_view albumId);
/// Fails with "noSuchAlbum" if there is no such album.
Promise<std::string> albumNameForIdP(Catalog& catalog, std::string albumId);
Promise<bool> isValidAlbumP(Catalog& catalog, std::string_view albumId);
Behavior<bool> isValidAlbumB(Catalog& catalog, std::string_view albumId);

/// The id of the album's cover photo: the one that was chosen, if it is still in the album, or else
/// the latest by capture date. Absent for an empty album.
Behavior<std::optional<std::string>> albumCoverImageB(Catalog& catalog, std::string_view albumId);
Running<void> setAlbumCoverImageP(Catalog& catalog, std::string_view albumId,
                                  std::string_view assetId);

}  // namespace talvo::ZuCatAlbums
