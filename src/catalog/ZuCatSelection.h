#pragma once

// The photos that the user has selected on this device. The selection outlives the program, and
// other devices don't see it.

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSelection {

/// The ids of the selected photos, as a list.
Promise<Table> getSelectedPhotosP(Catalog& catalog);
Behavior<Table> selectedPhotosB(Catalog& catalog);
/// The ids of all photos in the catalog, as a list.
Promise<Table> getAllPhotosP(Catalog& catalog);

Promise<int64_t> selectedPhotosCountP(Catalog& catalog);
Behavior<int64_t> selectedPhotosCountB(Catalog& catalog);
Behavior<bool> hasAnySelectedPhotosB(Catalog& catalog);
/// Whether exactly one photo is selected. Absent until the index has answered.
Behavior<std::optional<bool>> hasExactlyOneSelectedPhotoB(Catalog& catalog);
Behavior<bool> selectedPhotoB(Catalog& catalog, std::string_view photoId);

/// Selects these photos. Others that are selected stay so.
Running<void> setSelectedPhotosP(Catalog& catalog, const Table& photoIds);
/// Deselects these photos.
Running<void> clearSelectedPhotosP(Catalog& catalog, const Table& photoIds);
/// Selects or deselects the photo. The present state is only known while something on this thread
/// follows the photo, such as a screen with `selectedPhotoB`. Otherwise, this selects the photo.
Running<void> toggleSelectedPhotoP(Catalog& catalog, std::string_view photoId);

/// Called when the grid shows another part of the catalog. If that is an album, deselects the
/// photos that aren't in it. If it is a single collection, a filter, or one of the views
/// "zuUploadStatus", "dateEventsOnly" and "events", deselects all photos. An empty collection id,
/// or "grid", stands for the whole grid.
Running<void> intersectSelectionWithSourceP(Catalog& catalog, std::string_view view,
                                            std::string_view collectionId = {},
                                            const PhotoScope& scope = {});

}  // namespace talvo::ZuCatSelection
