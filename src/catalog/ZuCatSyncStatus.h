#pragma once

// How the sync of a catalog stands, and what the user can do about it.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSyncStatus {

/// Syncs once more at once. Gives whether anything was sent, and whether anything came.
Promise<Value, Value> syncNowP(ZuCatalogServiceImp& catalog);
/// Whether the catalog syncs; false until the sync worker answers.
Behavior<bool> syncEnabledB(ZuCatalogServiceImp& catalog);

}  // namespace talvo::ZuCatSyncStatus
