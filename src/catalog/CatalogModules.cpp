/*
 * Adds this folder's index definitions and its activity worker to the registry it is given.
 */
#include "catalog/CatalogModules.h"

#include "catalog/ZuCatActivity.h"
#include "catalog/ZuCatalogIndexDefinitions.h"

namespace talvo {

void CatalogModules::addTo(ModuleRegistry& registry) {
  ZuCatalogIndexDefinitions::addTo(registry);
  ZuCatActivity::addWorkerTo(registry);
}

}  // namespace talvo
