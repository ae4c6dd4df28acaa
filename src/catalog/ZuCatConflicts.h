#pragma once

// Photos that were changed on this device and on another one at the same time. They aren't uploaded
// until the user has chosen between the version of this device ("local"), that of the service
// ("server"), or both as two photos ("fork").

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatConflicts {

Behavior<bool> hasConflictB(Catalog& catalog, std::string_view assetId);
/// The number of photos with a conflict, in the whole catalog or in one album. Absent until the
/// index has answered.
Behavior<std::optional<int64_t>> countOfPhotosWithConflictsB(Catalog& catalog,
                                                             std::string_view albumId = {});
Behavior<bool> anyPhotoHasConflictB(Catalog& catalog, std::string_view albumId = {});

enum class ResolveWith : uint8_t { local, server, fork };
Running<void> resolveConflictP(Catalog& catalog, std::string assetId, ResolveWith resolveWith);
/// Returns the choice with this name. Raises an Error for any other name.
ResolveWith toResolveWith(std::string_view name);

/// Resolves with the two versions' times and authors: a record of `changedAtTime_local`,
/// `changedAtTime_remote`, `changedBy_local` and `changedBy_remote`. The authors are names of
/// people, or of devices if both changes are the user's own.
Promise<Table> getChangeDetailsP(Catalog& catalog, std::string_view photoId);

}  // namespace talvo::ZuCatConflicts
