#pragma once

// Checks whether the user may use a catalog, and deletes a catalog from the device. (The catalog
// itself is in ZuCatalogService.h.)

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCatalog {

/// True if the user may use the catalog. Otherwise false and a reason: "doesNotExist", "noAccess",
/// or "forceUpdate" if the service demands a newer version of the app. Without a network, this is
/// true unless the catalog has been deleted from this device, or is there only for other users who
/// share the device.
Behavior<bool, std::optional<std::string>> canAccessB(Catalog& catalog);
/// Returns the reason that `canAccessB` has for this error code of the service; null if the code
/// doesn't deny access.
const char* denialBy(std::optional<int> errorCode);

/// Stops the catalog's sync, and deletes its documents, index and files on this device, even if the
/// service doesn't have them yet. The catalog object stays open, but can't be used any more.
/// Repeated calls return a canceled promise.
Running<void> deleteLocalCatalogAndAssetsP(Catalog& catalog);

}  // namespace talvo::ZuCatCatalog
