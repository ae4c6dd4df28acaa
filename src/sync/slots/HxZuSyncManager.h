#pragma once

// Syncs catalogs for an app that keeps its documents in the slot store. Each catalog has an
// HxSyncAgent, whose peer is the catalog on the service. Of the progress, it only reports whether
// changes wait to be uploaded. Every catalog counts as completely downloaded.

#include "sync/ZuSyncManager.h"

namespace talvo::HxZuSyncManager {

/// Makes this thread answer the sync requests. Called instead of
/// ZuSyncManager::installMessageHandlers.
void installMessageHandlers();

}  // namespace talvo::HxZuSyncManager
