#pragma once

// One photo, large, with what people think of it and what can be done with it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLoupeModel {

/// The album is the one from which the photo was opened. The value's fields:
///   preview, captionText, byline
///   isMyFavorite, favoriteCount, displayFavoriteCount, commentCount, hasMyComment, isShared
///   canFavorite, canComment, canCaption, canDelete, canRemove, canReportAbuse
///   canDevelop          absent, then a list of true, or of false and the reason for the user
///   isReadyToPlayVideo
Ref<HxModel> make(const Ref<Catalog>& catalog, const std::string& assetId,
                  const std::optional<std::string>& albumId);

/// The photo's web address, and whether it was shared before.
Promise<Value, bool> assetShareUrlP(const Ref<Catalog>& catalog, const std::string& assetId);
/// The same as a record of `shareUrl` and `wasAlreadyShared`, with the `caption` if wanted.
Promise<Table> shareUrlRecordP(Ref<Catalog> catalog, std::string assetId, bool withCaption);
/// What a player needs for a video. Errors are for the user.
AnyPromise streamingPlaybackP(const Ref<Catalog>& catalog, const std::string& assetId);

}  // namespace talvo::TalLoupeModel
