#pragma once

// The state of a library's sync, for its users: a bar, a sheet with details, and the photos with
// conflicts, which the user resolves.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalStatusModel {

/// The value's fields:
///   cloudyInnerIcon      "syncing", "warning" or absent
///   accountStatusString  "Sharing" for a library of somebody else
///   libraryStatusString  "Up-to-date", "Syncing", "2 Conflicts", "Connection Error" or "Not Enough
///                        Storage"
Ref<HxModel> makeConciseBarModel(const Ref<Catalog>& catalog);

/// The value's fields:
///   errorMessage               a message for the user, if there is a problem
///   syncProgress               from 0 to 1, or -1 when it isn't known; absent unless syncing
///   showBigCloudyInsteadOfBar  true if everything is up to date
///   hasConflictSubModel        whether the host should offer the sub-model "conflictedPhotos":
///                              true if there are conflicts, and no error that stops the sync
Ref<HxModel> makeDetailedStatusViewModel(const Ref<Catalog>& catalog);

/// Returns a model whose value says whether the screen needs the button that opens the sheet.
Ref<HxModel> makeShowCloudyButtonModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalStatusModel
