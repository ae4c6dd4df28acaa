#pragma once

// Starts and stops two kinds of work on a catalog's files on this device: downloading all
// originals, and deleting files that the service has when the disk gets full. What is set here
// isn't stored: it lasts until the program ends.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCache {

void setPurgeEnabled(Catalog& catalog, bool isEnabled);
/// Does nothing on phones and tablets, which don't have enough room for all originals.
void setDownloadOriginalsEnabled(Catalog& catalog, bool isEnabled);

}  // namespace talvo::ZuCatCache
