#pragma once

// Deleting photos. The owner of a catalog may delete any photo, others those that they imported.
// The originals of this device go to the trash; the next sync deletes the photos on the service.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatDeletion {

/// Or ("error", "permissionDenied"), ("error", "No such photo").
Running<void> deletePhotoP(Catalog& catalog, std::string photoId);
/// One after the other. Those that may not be deleted stay, and are the error: a table of their
/// ids, each with "permissionDenied". Any other error ends it.
Running<void> deletePhotosP(Catalog& catalog, Table photoIds);

// Whether one of them may be deleted: true, false, or "maybe" when so many were looked at in vain.

Promise<Value> canDeletePhotosP(Catalog& catalog, Table photoIds, size_t limit = 50);
inline Promise<Value> canDeletePhotoP(Catalog& catalog, std::string_view photoId) {
  return canDeletePhotosP(catalog, Table::list({photoId}));
}
/// For screens: the unknown value until it is told, which also means who owns the catalog.
Behavior<Value> canDeletePhotosB(Catalog& catalog, const Table& photoIds, size_t limit = 50);
Behavior<Value> canDeleteSelectedPhotosB(Catalog& catalog, size_t limit = 10);

}  // namespace talvo::ZuCatDeletion
