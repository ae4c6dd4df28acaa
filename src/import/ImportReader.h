#pragma once

// Looks at items (HxImport.h) on a thread of its own, so that the next photo is read while the disk
// stores the one before it.

#include "import/ImportItem.h"
#include "reactive/LkPromises.h"

namespace talvo {

class ModuleRegistry;

namespace ImportReader {

/// As HxImport::analyzeAssetMapper.
Promise<Table> readP(const ImportItem& item);

void addTo(ModuleRegistry& registry);

}  // namespace ImportReader

}  // namespace talvo
