#pragma once

// Photos, albums and shares that the service no longer has. If somebody has deleted one, the feed
// of updates says so. Otherwise the service itself has lost it, for example after it was restored
// from a backup. This device may then have the only copy, so it is uploaded as a new one.

#include "sync/QueuedDocuments.h"

namespace talvo::LostDocuments {

using QueuedDocuments::Context;

/// Called when the service says that it doesn't have a document. `document` is its latest version
/// on this device. If the service has lost it, makes the next cycles upload it again, with
/// its places in albums. Does nothing if the service never had it, or if the feed may still report
/// its deletion.
Promise<void> sendAgainP(Context context, Table document);

/// Called when the service refuses something because the photo, album or share that it belongs to
/// doesn't exist there. Asks the service for that one, and calls `sendAgainP` if it's missing.
Promise<void> checkOwnerP(Context context, std::string type, std::string id);

}  // namespace talvo::LostDocuments
