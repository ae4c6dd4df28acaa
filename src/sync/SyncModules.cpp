#include "sync/SyncModules.h"

#include "sync/WompaImp.h"

namespace talvo {

void SyncModules::addTo(ModuleRegistry& registry) { WompaImp::addTo(registry); }

}  // namespace talvo
