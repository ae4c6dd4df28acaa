#pragma once

// Photos that were changed here and on another device at the same time. They aren't sent until the
// user has chosen: the version of this device ("local"), that of the service ("server"), or both as
// two photos ("fork").

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatConflicts {

Behavior<bool> hasConflictB(Catalog& catalog, std::string_view assetId);
/// In the whole catalog, or in one album; absent until the index has answered.
Behavior<Value> countOfPhotosWithConflictsB(Catalog& catalog, std::string_view albumId = {});
Behavior<bool> anyPhotoHasConflictB(Catalog& catalog, std::string_view albumId = {});

enum class ResolveWith : uint8_t { local, server, fork };
Running<void> resolveConflictP(Catalog& catalog, std::string assetId, ResolveWith resolveWith);
/// The same with the name of a choice. Raises an Error for any other.
ResolveWith toResolveWith(std::string_view name);

/// A record of `changedAtTime_local`, `changedAtTime_remote`, `changedBy_local` and
/// `changedBy_remote`: people, or devices if both are the user's own.
Promise<Table> getChangeDetailsP(Catalog& catalog, std::string_view photoId);

}  // namespace talvo::ZuCatConflicts
