#pragma once

// The tracks of the library's grid, and the menu of views. A track is a group of photos that belong
// together, by day, by event or by another view (catalog/ZuCatCollectionQueries.h).

#include "bridge/HxModel.h"
#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLibraryTracksModel {

/// The tracks of one view. The value is a list of records of `id`, `displayTitle` and, for an
/// event, `eventName`; absent until it is known.
Ref<HxModel> tracksArrayModel(const Ref<Catalog>& catalog, const std::string& grouping,
                              const PhotoScope& scope);

/// The menu of views. The value is a list of records of `text` and `grouping`. The views by tags
/// are left out if no photo has such a tag, and "zuUploadStatus" unless a setting for developers
/// shows it. The view that is shown now is always in the menu.
Ref<HxModel> viewMenuOptionsAvailability(const Ref<Catalog>& catalog);

}  // namespace talvo::TalLibraryTracksModel
