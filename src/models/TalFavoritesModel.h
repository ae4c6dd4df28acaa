#pragma once

// The screen of favourites. It shows the favourites of all users, or only the user's own. This
// choice is stored for each library.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalFavoritesModel {

/// The id of the favourites album to show (ZuCatAlbums.h); absent until the user has chosen.
Behavior<std::optional<std::string>> curFilterB(Catalog& catalog);
void setFilter(Catalog& catalog, bool isOnlyMine);
/// Returns the name of the preference that stores the choice for a library. Without a catalog,
/// returns the prefix of all these names.
std::string favoritesViewPrefKey(const Catalog* catalog = nullptr);

/// The value's fields: `myFavoritesOnly`, `hasMultipleUsers` and `libraryHasFavorites`.
Ref<HxModel> makeFavoritesModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalFavoritesModel
