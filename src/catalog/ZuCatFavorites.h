#pragma once

// Favourites and flags. Each member of a catalog can mark a photo as a favourite and give it a flag
// ("pick", "reject" or "unflagged"). All members see each other's favourites.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatFavorites {

Behavior<int64_t> countFavoritesB(Catalog& catalog, std::string_view photoId);
/// The ids of the users who like the photo, as a list.
Behavior<Table> favoritedByB(Catalog& catalog, std::string_view photoId);
Behavior<bool> isMyFavoriteB(Catalog& catalog, std::string_view photoId);

/// Marks the photo as the user's favourite, or removes the mark. The user can undo this. The
/// present state is only known while something on this thread follows the photo, such as a screen
/// with `isMyFavoriteB`. Otherwise, this marks the photo.
Running<void> toggleMyFavorite(Catalog& catalog, std::string_view photoId);
Running<void> setMyFavoriteP(Catalog& catalog, std::string_view photoId, bool isOne);

// The user's flag of a photo: "pick", "reject" or "unflagged". Both functions raise an Error for an
// empty id, and `setMyFlagP` also for any other flag.

Behavior<std::string> myFlagStatusB(Catalog& catalog, std::string_view photoId);
Running<void> setMyFlagP(Catalog& catalog, std::string_view photoId, std::string_view flag);

}  // namespace talvo::ZuCatFavorites
