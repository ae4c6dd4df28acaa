#pragma once

// Whether the user may use a catalog, and how it goes from the device. (The catalog itself is in
// ZuCatalogService.h.)

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCatalog {

/// True; or false with the reason: "doesNotExist", "noAccess", or "forceUpdate" when the service
/// wants a newer app. Without a network, what is on the device may be used.
AnyBehavior canAccessB(Catalog& catalog);

/// Stops the catalog's sync, and deletes its documents, index and files on this device: also what
/// the service doesn't have yet. It stays open, but can't be used any more. A repeated call is
/// canceled.
Running<void> deleteLocalCatalogAndAssetsP(Catalog& catalog);

}  // namespace talvo::ZuCatCatalog
