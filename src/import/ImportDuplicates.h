#pragma once

// Finds items that a catalog already has, and decides what happens to them.
// catalog/ZuCatImport_duplicates.h has the lookups.

#include "import/ImportItem.h"
#include "import/ZuCatImport.h"

namespace talvo::ImportDuplicates {

/// Checks whether the catalog already has an item's original. Resolves with the id of its asset, or
/// with false. If this asset has lost its original, the second value is "originalLost". For an
/// automatic import, this also finds photos that were imported automatically before and have been
/// deleted since. It then resolves with the id of a log entry, not of an asset.
Promise<Value, Value> findP(Catalog& catalog, const ImportItem& item, std::string_view sha256);

/// Whether this device doesn't have the asset's original, and the service doesn't confirm that it
/// has it. Another device may still have it. False if there is no such asset.
Promise<bool> lacksOriginalP(Catalog& catalog, std::string assetId);

/// Handles an item that the catalog already has. `assetId` and `isOriginalLost` are the result of
/// `findP`. If the original is lost, restores it from the item; unless the import is automatic,
/// also if `lacksOriginalP` is true. Otherwise deletes the copy that the photo library made for the
/// import, if there is one.
Promise<void> restoreOrDiscardP(Catalog& catalog, ImportItem item, ZuCatImport::NewPhoto photo,
                                std::string assetId, bool isOriginalLost);

}  // namespace talvo::ImportDuplicates
