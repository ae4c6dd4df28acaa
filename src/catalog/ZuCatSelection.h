#pragma once

// The photos that the user has selected on this device. The selection outlives the program, and
// other devices don't see it.

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSelection {

/// Lists of ids.
Promise<Table> getSelectedPhotosP(Catalog& catalog);
Behavior<Table> selectedPhotosB(Catalog& catalog);
Promise<Table> getAllPhotosP(Catalog& catalog);

Promise<int64_t> selectedPhotosCountP(Catalog& catalog);
Behavior<int64_t> selectedPhotosCountB(Catalog& catalog);
Behavior<bool> hasAnySelectedPhotosB(Catalog& catalog);
/// Absent until the index has answered.
Behavior<Value> hasExactlyOneSelectedPhotoB(Catalog& catalog);
Behavior<bool> selectedPhotoB(Catalog& catalog, std::string_view photoId);

Running<void> setSelectedPhotosP(Catalog& catalog, const Table& photoIds);
Running<void> clearSelectedPhotosP(Catalog& catalog, const Table& photoIds);
/// Selects a photo of which nobody knows yet whether it is.
Running<void> toggleSelectedPhotoP(Catalog& catalog, std::string_view photoId);

/// The grid now shows something else (an empty id, or "grid", for all photos): takes out of the
/// selection what can't be seen any more.
Running<void> intersectSelectionWithSourceP(Catalog& catalog, std::string_view view,
                                            std::string_view collectionId = {},
                                            const PhotoScope& scope = {});

}  // namespace talvo::ZuCatSelection
