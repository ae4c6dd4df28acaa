#pragma once

// Imports one item into a catalog, step by step:
//
//   ImportReader.h      has read the item, and made its renditions (images/Renditions.h)
//   HxImport.h          makes the document; CaptureDate.h determines when the photo was taken
//   ImportDuplicates.h  handles an item that the catalog already has
//   ZuCatImport.h       adds a new one
//
// Finally, the photo is added to the item's album.

#include "catalog/ZuCatalogService.h"
#include "import/ImportItem.h"
#include "import/LkImportStats.h"

namespace talvo::ImportSteps {

/// Imports one item. `reading` is the result of ImportReader::readP. Resolves with the new asset's
/// id, or fails with one of these errors or another message:
///   "duplicate", id          the catalog already has the photo
///   "duplicateAddedToAlbum"  the catalog already has the photo, and it has been added to the album
///   "LowDiskSpace"           the disk is too full to import anything
/// If the catalog has the photo, but its original was lost, the original is restored, and the
/// promise resolves with the status "recovered".
AnyPromise importItemP(Catalog& catalog, ImportItem item, Promise<Table> reading,
                       std::shared_ptr<LkImportStats::Run> run);

}  // namespace talvo::ImportSteps
