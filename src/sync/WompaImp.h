#pragma once

// The sync worker, which works in the background for all catalogs. transfers/WompaMessages.h says
// what it can be asked; Wompa.h asks for what isn't a matter of one open catalog.

#include "core/ModuleRegistry.h"

namespace talvo::WompaImp {

void addTo(ModuleRegistry& registry);

}  // namespace talvo::WompaImp
