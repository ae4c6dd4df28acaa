#pragma once

// Brings one item into a catalog: ImportReader.h looks at it, ZuCatImport_duplicates.h tells
// whether the catalog has it, ZuCatImport.h adds it, and then it goes into its album.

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
