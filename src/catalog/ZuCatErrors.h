#pragma once

// What keeps a catalog from being synced, for people: an error shows after it has lasted fifteen
// seconds. Absent, a message, or true while it is tried again.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatErrors {

Behavior<Value> uploadErrorB(Catalog& catalog);
Behavior<Value> downloadErrorB(Catalog& catalog);
/// At once, for whoever looks into it.
Behavior<Value> raw_uploadErrorB(Catalog& catalog);
Behavior<Value> raw_downloadErrorB(Catalog& catalog);

/// Where there is a newer app, once the service takes this one no longer.
Promise<Value> storeLinkP(Catalog& catalog);

}  // namespace talvo::ZuCatErrors
