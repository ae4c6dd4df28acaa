#pragma once

// The tracks of the library's grid: runs of photos that belong together, by day or event, or by
// another view (catalog/ZuCatCollectionQueries.h); and the menu of these views.

#include "bridge/HxModel.h"
#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::TalLibraryTracksModel {

/// Its value is a list of records of `id`, `displayTitle` and, for an event, `eventName`; absent
/// until it is known.
Ref<HxModel> tracksArrayModel(const Ref<Catalog>& catalog, const std::string& grouping,
                              const PhotoScope& scope);

/// Its value is a list of records of `text` and `grouping`. Views for which the library has nothing
/// are left out, unless one is shown now.
Ref<HxModel> viewMenuOptionsAvailability(const Ref<Catalog>& catalog);

}  // namespace talvo::TalLibraryTracksModel
