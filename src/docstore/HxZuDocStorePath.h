#pragma once

// Where a library is on this device. Each catalog has a folder, named by its id, and so has each
// user. These folders are in "spindaraDocuments" (util/LkPathUtils.h), which on Linux is
// ~/.local/share/talvo/Documents. They contain:
//
//   Catalog.zucat/database       the documents, with all that is known about the photos, and the
//                                latest edits (overlay/ZuDocStoreImp.h)
//   Catalog.zucat/index          tables made from the documents (indexstore/HxIndexStoreSchema.h)
//   Catalog.zucat/previewCache   smaller pictures (runtime/cache/LkDataCacheService.h)
//   Originals                    the photos and videos themselves, except those that may be purged
//                                (catalog/ZuFilePaths.h)
//   Shots                        photos that wait to be imported (import/CameraShots.h)
//
// If `index` or `previewCache` is lost, it is made again. So is `database`, from what can still be
// read in it, from the service and from the originals; a damaged one is kept beside it as
// "unreadable database" (overlay/OverlayDatabase.h). util/LkPrefsImpFile.h describes where the
// app's settings are.

#include <string>
#include <vector>

#include "core/HxArguments_uuid.h"

namespace talvo::HxZuDocStorePath {

/// Returns the path of the folder, whether it exists or not.
std::string folderOf(Uuid catalogId);
/// Returns the path of the folder, and creates the folder if it is missing. Raises an Error if that
/// fails.
std::string dirPathForCatalogId(Uuid catalogId);
/// Returns the ids of all catalogs and users that have a folder on this device. Raises an Error if
/// the disk fails.
std::vector<std::string> storedIds();

}  // namespace talvo::HxZuDocStorePath
