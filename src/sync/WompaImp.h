#pragma once

// The sync worker, which works in the background for all catalogs. transfers/WompaMessages.h says
// what it can be asked.

#include "core/ModuleRegistry.h"

namespace talvo::WompaImp {

void addTo(ModuleRegistry& registry);

}  // namespace talvo::WompaImp
