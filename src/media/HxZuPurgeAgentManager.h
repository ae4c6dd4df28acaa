#pragma once

// The sync worker's part in purging: an agent for each catalog that is open, and the locks on
// originals. transfers/WompaMessages.h says what it can be asked.

namespace talvo::HxZuPurgeAgentManager {

void installMessageHandlers();
/// Only the locks, for an app without the overlay store: nothing is purged there.
void installFileLocks();

}  // namespace talvo::HxZuPurgeAgentManager
