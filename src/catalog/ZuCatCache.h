#pragma once

// Settings of a catalog's files on this device: whether it downloads all originals, and whether it
// deletes files that the service has when the disk gets full.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCache {

void setPurgeEnabled(Catalog& catalog, bool isEnabled);
/// Does nothing on phones and tablets, which don't have enough room for all originals.
void setDownloadOriginalsEnabled(Catalog& catalog, bool isEnabled);

}  // namespace talvo::ZuCatCache
