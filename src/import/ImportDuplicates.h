#pragma once

// Items that a catalog has already. (Which originals it has, catalog/ZuCatImport_duplicates.h
// tells.)

#include "import/ImportItem.h"
#include "import/ZuCatImport.h"

namespace talvo::ImportDuplicates {

/// The id of the asset that has the item's original, or false. Behind the id of one whose original
/// is lost stands "originalLost". Automatic import also passes over what has been deleted since.
Promise<Value, Value> findP(Catalog& catalog, const ImportItem& item, std::string_view sha256);

/// Whether neither the service nor this device has the asset's original. Another device may have
/// it, or nobody.
Promise<bool> lacksOriginalP(Catalog& catalog, std::string assetId);

/// Gives the asset its original if that is missing. Otherwise the item isn't needed.
Promise<void> settleP(Catalog& catalog, ImportItem item, ZuCatImport::NewPhoto photo,
                      std::string assetId, bool isOriginalLost);

}  // namespace talvo::ImportDuplicates
