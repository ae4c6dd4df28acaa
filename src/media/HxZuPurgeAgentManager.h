#pragma once

// Runs a purge agent for each open catalog, and keeps the locks on originals. Both live on the sync
// worker, and others send the messages in transfers/WompaMessages.h to it.

namespace talvo::HxZuPurgeAgentManager {

/// Handles all messages about purging and locks.
void installMessageHandlers();
/// Handles only the messages about locks. For an app without the overlay store, where nothing is
/// purged.
void installFileLocks();

}  // namespace talvo::HxZuPurgeAgentManager
