/*
 * Hands one registry to two modules, so that each adds itself.
 */
#include "sync/SyncModules.h"

#include "sync/WompaImp.h"
#include "transfers/slots/HxZuSyncStatus.h"

namespace talvo {

void SyncModules::addTo(ModuleRegistry& registry) {
  WompaImp::addTo(registry);
  HxZuSyncStatus::addTo(registry);
}

}  // namespace talvo
