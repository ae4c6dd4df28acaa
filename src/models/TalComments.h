#pragma once

// The comments on a photo, and the users who like it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalComments {

/// Returns the model of a photo's comments. `albumId` is the album from which the photo was opened,
/// if any; it selects the comments as in `numberOfCommentsB`. The value's fields:
///   comments           sections of `title` and `comments`, each of which has `id`, `body`,
///                      `displayDate`, `authorTitle` and `canDelete`
///   favoriteUserNames  who likes the photo, "You" first
///   preview, isMyFavorite, favoriteCount, displayFavoriteCount, canAddComments
Ref<HxModel> makeModel(const Ref<Catalog>& catalog, const std::string& assetId,
                       const std::optional<std::string>& albumId);

/// The number of comments on the photo, and how many of these the user has written. With `albumId`,
/// only comments that were made in this album count. Without it, or for an album of favourites, all
/// comments on the photo count.
Behavior<std::optional<int64_t>, std::optional<int64_t>> numberOfCommentsB(
    Catalog& catalog, const std::optional<std::string>& albumId, const std::string& assetId);
/// Whether the user has written any of the comments that `numberOfCommentsB` counts.
Behavior<bool> hasMyCommentB(Catalog& catalog, const std::optional<std::string>& albumId,
                             const std::string& assetId);
/// The number of users who like the photo, as text. Absent if no other user likes it.
Behavior<std::optional<std::string>> displayFavoriteCountB(Catalog& catalog,
                                                           const std::string& assetId);

}  // namespace talvo::TalComments
