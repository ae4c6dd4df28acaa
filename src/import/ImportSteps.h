#pragma once

// Brings one item into a catalog, step by step:
//
//   ImportReader.h      has read it, and made its thumbnails (images/Renditions.h)
//   HxImport.h          makes its document; CaptureDate.h decides when it was taken
//   ImportDuplicates.h  sees to one that the catalog has already
//   ZuCatImport.h       adds it
//
// Then it goes into its album.

#include "catalog/ZuCatalogService.h"
#include "import/ImportItem.h"
#include "import/LkImportStats.h"

namespace talvo::ImportSteps {

/// `reading` is what ImportReader.h gives for the item. Gives the new asset's id; or an error:
///   "duplicate", id         the catalog has it
///   "duplicateAddedToAlbum" the same, and it is in the album now
///   "LowDiskSpace"          nothing can be imported
/// or another message. The status is "recovered" when the catalog had the photo, but had lost its
/// original, and has it again.
AnyPromise importItemP(Catalog& catalog, ImportItem item, Promise<Table> reading,
                       std::shared_ptr<LkImportStats::Run> run);

}  // namespace talvo::ImportSteps
