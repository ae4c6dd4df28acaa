#pragma once

// Albums, and what is in them. No two have names that differ only in case, unless somebody insists.
//
// Each user also has the album of the photos that they like: its id is "favorites" followed by the
// user's id. It can be shown like any other, and photos can be taken out of it.
//
// An empty name or id raises an Error.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAlbums {

enum class Duplicates : bool { refused, allowed };

/// Gives the album's id, or ("error", "NameExists").
Running<std::string> createAlbumP(Catalog& catalog, std::string_view name,
                                  Duplicates duplicates = Duplicates::refused);
/// Or ("error", "NameExists", name).
Running<void> renameAlbumP(Catalog& catalog, std::string_view albumId, std::string_view name,
                           Duplicates duplicates = Duplicates::refused);
/// Moves the album up in the list by date.
Running<void> touchAlbumP(Catalog& catalog, std::string_view albumId);
/// Its photos stay in the catalog.
Running<void> deleteAlbumP(Catalog& catalog, std::string_view albumId);

/// Gives the ids of those that weren't in the album before; ("error", "invalidAlbum") for one that
/// doesn't exist.
Running<Table> addAssetsToAlbumP(Catalog& catalog, std::string_view albumId, const Table& assetIds);
Running<void> removeAssetsFromAlbumP(Catalog& catalog, std::string_view albumId,
                                     const Table& assetIds);

// Lists of records of `id` and `name`.

/// With `updateTimeStamp`: when the album, its members or its link changed last, the latest first.
Behavior<Table> albumsDateSortedB(Catalog& catalog);
/// With `captureDate`, that of the latest photo in it, in this order.
Behavior<Table> albumsCaptureDateSortedB(Catalog& catalog);
Promise<Table> albumsP(Catalog& catalog);
/// The album of the photos that the user likes.
Behavior<Table> smartAlbumsB(Catalog& catalog);

/// Absent for an album that doesn't exist.
Behavior<Value> getAlbumNameB(Catalog& catalog, std::string_view albumId);
/// The same, but of no album of likes.
Behavior<Value> albumNameForIdB(Catalog& catalog, std::string_view albumId);
/// Or ("error", "noSuchAlbum").
Promise<std::string> albumNameForIdP(Catalog& catalog, std::string albumId);
Promise<bool> isValidAlbumP(Catalog& catalog, std::string_view albumId);
Behavior<bool> isValidAlbumB(Catalog& catalog, std::string_view albumId);

/// The photo that stands for the album: one that was chosen, as long as it is in the album, or the
/// latest. Absent for an empty album.
Behavior<Value> albumCoverImageB(Catalog& catalog, std::string_view albumId);
Running<void> setAlbumCoverImageP(Catalog& catalog, std::string_view albumId,
                                  std::string_view assetId);

}  // namespace talvo::ZuCatAlbums
