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

/// Makes sure that the asset's original can't get lost, also if another device has deleted the
/// asset. Resolves with false if this device doesn't have the original and the service doesn't
/// confirm that it has it, or if there is no such asset: then it has to be restored. The system may
/// delete an original among the caches at any time, so it is moved to the documents folder. It may
/// return once the service has confirmed that it has it (media/PurgeableFiles.h).
Promise<bool> secureOriginalP(Catalog& catalog, std::string assetId);

/// Handles an item that the catalog already has. `assetId` and `isOriginalLost` are the result of
/// `findP`. Restores the original from the item if it is lost, or if the import isn't automatic and
/// `secureOriginalP` resolves with false. Otherwise deletes the copy that the photo library made
/// for the import, if there is one.
Promise<void> restoreOrDiscardP(Catalog& catalog, ImportItem item, ZuCatImport::NewPhoto photo,
                                std::string assetId, bool isOriginalLost);

}  // namespace talvo::ImportDuplicates
