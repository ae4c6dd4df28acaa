#include "catalog/CatalogModules.h"

#include "catalog/ZuCatalogIndexDefinitions.h"

namespace talvo {

void CatalogModules::addTo(ModuleRegistry& registry) { ZuCatalogIndexDefinitions::addTo(registry); }

}  // namespace talvo
