#pragma once

// The photos that the user has selected on this device. The selection outlives the program, and
// other devices don't see it.
//
// What changes it happens also when nobody keeps the promise.

#include "catalog/PhotoScope.h"
#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSelection {

/// Lists of ids.
Promise<Table> getSelectedPhotosP(ZuCatalogServiceImp& catalog);
Behavior<Table> selectedPhotosB(ZuCatalogServiceImp& catalog);
Promise<Table> getAllPhotosP(ZuCatalogServiceImp& catalog);

Promise<int64_t> selectedPhotosCountP(ZuCatalogServiceImp& catalog);
Behavior<int64_t> selectedPhotosCountB(ZuCatalogServiceImp& catalog);
Behavior<bool> hasAnySelectedPhotosB(ZuCatalogServiceImp& catalog);
/// Absent until the index has answered.
Behavior<Value> hasExactlyOneSelectedPhotoB(ZuCatalogServiceImp& catalog);
Behavior<bool> selectedPhotoB(ZuCatalogServiceImp& catalog, std::string_view photoId);

Promise<void> setSelectedPhotosP(ZuCatalogServiceImp& catalog, const Table& photoIds);
Running<void> clearSelectedPhotosP(ZuCatalogServiceImp& catalog, const Table& photoIds);
/// Selects a photo of which nobody knows yet whether it is.
Promise<void> toggleSelectedPhotoP(ZuCatalogServiceImp& catalog, std::string_view photoId);

/// The grid now shows something else (an empty id, or "grid", for all photos): takes out of the
/// selection what can't be seen any more.
Promise<void> intersectSelectionWithSourceP(ZuCatalogServiceImp& catalog, std::string_view view,
                                            std::string_view collectionId = {},
                                            const PhotoScope& scope = {});

}  // namespace talvo::ZuCatSelection
