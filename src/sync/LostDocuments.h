#pragma once

// Photos and albums that the service no longer has. If somebody has deleted one, the feed of
// updates says so. Otherwise the service itself has lost it, for example after it was restored from
// a backup. This device may then have the only copy, so it is uploaded as a new one.

#include "sync/QueuedDocuments.h"

namespace talvo::LostDocuments {

using QueuedDocuments::Context;

/// Called when the service says that it doesn't have a photo or album. `document` is its latest
/// version on this device. If the service has lost it, makes the next cycles upload it again, with
/// its places in albums. Does nothing if the service never had it, or if the feed may still report
/// its deletion.
Promise<void> sendAgainP(Context context, Table document);

/// Called when the service refuses something because the photo or album that it belongs to doesn't
/// exist there. Asks the service for that photo or album, and calls `sendAgainP` if it's missing.
Promise<void> checkOwnerP(Context context, std::string type, std::string id);

}  // namespace talvo::LostDocuments
