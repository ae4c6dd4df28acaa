#pragma once

// Errors that keep a catalog from being synced, for screens. An error is shown after it has lasted
// for fifteen seconds. The value is absent if there is none, a message, or true during a retry, and
// false if that takes long.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatErrors {

Behavior<Value> uploadErrorB(Catalog& catalog);
Behavior<Value> downloadErrorB(Catalog& catalog);
/// Like `uploadErrorB` and `downloadErrorB`, but without a delay, for debugging.
Behavior<Value> raw_uploadErrorB(Catalog& catalog);
Behavior<Value> raw_downloadErrorB(Catalog& catalog);

/// Resolves with the address of a newer version of the app, as soon as the service refuses this
/// one.
Promise<Value> storeLinkP(Catalog& catalog);

}  // namespace talvo::ZuCatErrors
