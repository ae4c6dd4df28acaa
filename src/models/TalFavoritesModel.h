#pragma once

// The screen of favourites: everybody's, or only the user's own. The choice is kept for each
// library.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalFavoritesModel {

/// The id of the favourites album to show (ZuCatAlbums.h); absent until the user has chosen.
Behavior<Value> curFilterB(Catalog& catalog);
void setFilter(Catalog& catalog, bool isOnlyMine);
/// The preference that keeps it; without a catalog, what its name begins with.
std::string favoritesViewPrefKey(const Catalog* catalog = nullptr);

/// The value's fields: `myFavoritesOnly`, `hasMultipleUsers` and `libraryHasFavorites`.
Ref<HxModel> makeFavoritesModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalFavoritesModel
