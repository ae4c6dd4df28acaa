#pragma once

// Deletes photos. The owner of a catalog may delete any photo, other members only those that they
// imported. Originals on this device are moved to the trash. The next sync deletes the photos on
// the service.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatDeletion {

/// Fails with "permissionDenied" or "No such photo".
Running<void> deletePhotoP(Catalog& catalog, std::string photoId);
/// Deletes photos in the order of the list, ten in each write. Photos that the user may not delete
/// are skipped. If there were any, the promise fails at the end with a table of their ids, each with
/// "permissionDenied". Any other error stops the deletion.
Running<void> deletePhotosP(Catalog& catalog, Table photoIds);

// Whether the user may delete at least one of the photos: true, false, or "maybe". Only the first
// `limit` photos are checked. If there are that many and none of them can be deleted, the result is
// "maybe".

Promise<Value> canDeletePhotosP(Catalog& catalog, Table photoIds, size_t limit = 50);
inline Promise<Value> canDeletePhotoP(Catalog& catalog, std::string_view photoId) {
  return canDeletePhotosP(catalog, Table::list({photoId}));
}
/// The result of `canDeletePhotosP` as a behaviour. Unknown until the photos are known. Before the
/// first sync, it is only true for photos that the user has imported.
Behavior<Value> canDeletePhotosB(Catalog& catalog, const Table& photoIds, size_t limit = 50);
Behavior<Value> canDeleteSelectedPhotosB(Catalog& catalog, size_t limit = 10);

}  // namespace talvo::ZuCatDeletion
