#pragma once

// Analyses items (HxImport.h) on a thread of its own. So the next photo is read while the previous
// one is being stored.

#include "import/ImportItem.h"
#include "reactive/LkPromises.h"

namespace talvo {

class ModuleRegistry;

namespace ImportReader {

/// Calls HxImport::analyzeAssetMapper on the reader's thread, and resolves with its result.
Promise<Table> readP(const ImportItem& item);

void addTo(ModuleRegistry& registry);

}  // namespace ImportReader

}  // namespace talvo
