#pragma once

// The sync worker's part in purging: an agent for each catalog that is open, and the locks on
// originals. transfers/WompaMessages.h says what it can be asked.

namespace talvo::HxZuPurgeAgentManager {

void installMessageHandlers();
/// The locks are for every app, the agents only for one with the older kind of store.
void installFileLocks();

}  // namespace talvo::HxZuPurgeAgentManager
