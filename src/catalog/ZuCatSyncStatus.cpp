#include "catalog/ZuCatSyncStatus.h"

#include "transfers/WompaMessages.h"

namespace talvo {

Promise<Value, Value> ZuCatSyncStatus::syncNowP(ZuCatalogServiceImp& catalog) {
  return catalog.wompa().requestP(WompaMessages::syncNowP(catalog.getCatalogId()));
}

Behavior<bool> ZuCatSyncStatus::syncEnabledB(ZuCatalogServiceImp& catalog) {
  return catalog.wompa().requestB(WompaMessages::syncEnabledB(catalog.getCatalogId()), {false});
}

}  // namespace talvo
