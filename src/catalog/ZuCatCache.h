#pragma once

// Whether this device fetches all originals of a catalog, and deletes files that the service has
// when its disk gets full.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCache {

void setPurgeEnabled(Catalog& catalog, bool isEnabled);
/// Only computers have room for that: elsewhere it does nothing.
void setDownloadOriginalsEnabled(Catalog& catalog, bool isEnabled);

}  // namespace talvo::ZuCatCache
