#pragma once

// What keeps a catalog from being synced, for people: an error shows after it has lasted fifteen
// seconds. Absent, a message, or true while it is tried again.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatErrors {

Behavior<Value> uploadErrorB(ZuCatalogServiceImp& catalog);
Behavior<Value> downloadErrorB(ZuCatalogServiceImp& catalog);
/// At once, for whoever looks into it.
Behavior<Value> raw_uploadErrorB(ZuCatalogServiceImp& catalog);
Behavior<Value> raw_downloadErrorB(ZuCatalogServiceImp& catalog);

/// Where there is a newer app, once the service takes this one no longer.
Promise<Value> storeLinkP(ZuCatalogServiceImp& catalog);

}  // namespace talvo::ZuCatErrors
