#pragma once

// The screen of one photo, with its favourites and comments, and all actions for it.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLoupeModel {

/// Returns the photo's model. `albumId` is the album from which the photo was opened, if any. The
/// value's fields:
///   preview, captionText, byline
///   isMyFavorite, favoriteCount, displayFavoriteCount, commentCount, hasMyComment, isShared
///   canFavorite, canComment, canCaption, canDelete, canRemove, canReportAbuse
///   canDevelop          {true}, or {false, reason for the user}; absent until it is known
///   isReadyToPlayVideo
Ref<HxModel> make(const Ref<Catalog>& catalog, const std::string& assetId,
                  const std::optional<std::string>& albumId);

/// Shares the photo if needed. Resolves with its web address, and with whether it was shared
/// before. If this fails, the user is told.
Promise<Value, bool> assetShareUrlP(const Ref<Catalog>& catalog, const std::string& assetId);
/// Shares the photo if needed, as `assetShareUrlP` does. Resolves with a record of `shareUrl` (its
/// web address), `wasAlreadyShared` and, if requested, the `caption`.
Promise<Table> shareUrlRecordP(Catalog& catalog, std::string assetId, bool withCaption);
/// Resolves with the data that a player needs for the video. Errors that the user should be told of
/// (transfers/HxZuVideoAuth.h) are messages for the user; others stay as they are.
AnyPromise streamingPlaybackP(const Ref<Catalog>& catalog, const std::string& assetId);

}  // namespace talvo::TalLoupeModel
