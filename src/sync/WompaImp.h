#pragma once

// The sync worker, which works in the background for all catalogs. transfers/WompaMessages.h lists
// the requests that it answers.

#include "core/ModuleRegistry.h"

namespace talvo::WompaImp {

void addTo(ModuleRegistry& registry);

}  // namespace talvo::WompaImp
