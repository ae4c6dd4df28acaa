#pragma once

// What people say of a photo, and who likes it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalComments {

/// Of the photo in the library, or in an album from which it was opened. The value's fields:
///   comments           sections of `title` and `comments`, each of which has `id`, `body`,
///                      `displayDate`, `authorTitle` and `canDelete`
///   favoriteUserNames  who likes the photo, "You" first
///   preview, isMyFavorite, favoriteCount, displayFavoriteCount, canAddComments
Ref<HxModel> makeModel(const Ref<Catalog>& catalog, const std::string& assetId,
                       const std::optional<std::string>& albumId);

/// How many comments there are, and how many of these the user has written.
Behavior<Value, Value> numberOfCommentsB(const Ref<Catalog>& catalog,
                                         const std::optional<std::string>& albumId,
                                         const std::string& assetId);
/// The number of favourites as text; absent if nobody else likes the photo.
AnyBehavior displayFavoriteCountB(const Ref<Catalog>& catalog, const std::string& assetId);

}  // namespace talvo::TalComments
