#pragma once

// How a library stands with the cloud service, for its users: a bar, a sheet with details, and the
// photos that were changed here and elsewhere at once, each to be resolved.

#include "bridge/HxModel.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalStatusModel {

/// The value's fields:
///   cloudyInnerIcon      "syncing", "warning" or absent
///   accountStatusString  "Sharing" for a library of somebody else
///   libraryStatusString  "Up-to-date", "Syncing", "2 Conflicts", "Connection Error", or what else
///                        keeps it from being synced: "Not Enough Storage"
Ref<HxModel> makeConciseBarModel(const Ref<Catalog>& catalog);

/// The value's fields:
///   errorMessage               what the user should know, if anything
///   syncProgress               from 0 to 1, or -1 when it isn't known
///   showBigCloudyInsteadOfBar  true when there is nothing to tell
///   hasConflictSubModel        whether "conflictedPhotos" has any
Ref<HxModel> makeDetailedStatusViewModel(const Ref<Catalog>& catalog);

/// Whether the button for the sheet is needed.
Ref<HxModel> makeShowCloudyButtonModel(const Ref<Catalog>& catalog);

}  // namespace talvo::TalStatusModel
