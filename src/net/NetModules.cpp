/*
 * Hands the registry on to `HxHttpClientImp`, which adds its own entries.
 */
#include "net/NetModules.h"

#include "net/HxHttpClientImp.h"

namespace talvo {

void NetModules::addTo(ModuleRegistry& registry) { HxHttpClientImp::addTo(registry); }

}  // namespace talvo
