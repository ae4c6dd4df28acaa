#pragma once

// A photo in a list of one photo a row, with what people think of it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalOneUpViewModel {

/// The value's fields: `hideSocialElements` as it is given, a boolean or a behaviour of one;
/// `isMyFavorite`, `displayFavoriteCount`, `commentCount` and `hasMyComment`.
Ref<HxModel> makeOneUpViewModel(const Ref<Catalog>& catalog, const std::string& assetId,
                                const Value& hideSocialElements,
                                const std::optional<std::string>& albumId);

}  // namespace talvo::TalOneUpViewModel
