#pragma once

// What the members of a catalog think of a photo: each may count it among their favourites, and
// give it a flag ("pick", "reject" or "unflagged"). All see one another's favourites.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatFavorites {

Behavior<int64_t> countFavoritesB(Catalog& catalog, std::string_view photoId);
/// A list of users' ids.
Behavior<Table> favoritedByB(Catalog& catalog, std::string_view photoId);
Behavior<bool> isMyFavoriteB(Catalog& catalog, std::string_view photoId);

/// Can be undone.
Running<void> toggleMyFavorite(Catalog& catalog, std::string_view photoId);
Running<void> setMyFavoriteP(Catalog& catalog, std::string_view photoId, bool isOne);

Behavior<std::string> myFlagStatusB(Catalog& catalog, std::string_view photoId);
/// Raises an Error for any other flag.
Running<void> setMyFlagP(Catalog& catalog, std::string_view photoId, std::string_view flag);

}  // namespace talvo::ZuCatFavorites
