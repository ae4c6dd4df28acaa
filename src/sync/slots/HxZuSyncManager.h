#pragma once

// The sync of catalogs for an app that keeps all documents in the slot store: each has an
// HxSyncAgent whose peer is the catalog on the service. It says little of how far it is.

#include "sync/ZuSyncManager.h"

namespace talvo::HxZuSyncManager {

/// Answers the sync messages on this thread, in place of those of the other way to sync.
void installMessageHandlers();

}  // namespace talvo::HxZuSyncManager
