#pragma once

// The model of a photo in a list with one photo in each row, with its favourites and comments.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalOneUpViewModel {

/// The value's fields are `hideSocialElements`, as given by the caller (a boolean or a behaviour of
/// one), `isMyFavorite`, `displayFavoriteCount`, `commentCount` and `hasMyComment`. `albumId`
/// selects the comments that count, as in `TalComments::numberOfCommentsB`.
Ref<HxModel> makeOneUpViewModel(const Ref<Catalog>& catalog, const std::string& assetId,
                                const Value& hideSocialElements,
                                const std::optional<std::string>& albumId);

}  // namespace talvo::TalOneUpViewModel
