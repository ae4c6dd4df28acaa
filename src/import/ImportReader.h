#pragma once

// Analyses items (HxImport.h) on threads of its own. So the next photos are read while the previous
// one is being stored.

#include "import/ImportItem.h"
#include "reactive/LkPromises.h"

namespace talvo {

class ModuleRegistry;

namespace ImportReader {

/// Returns how many items are read at the same time. Reading takes much longer than storing, but
/// each item needs memory for its original and its pixels, and a phone doesn't have much.
size_t atOnce();

/// Calls HxImport::analyzeAssetMapper on one of the threads, and resolves with its result.
Promise<Table> readP(const ImportItem& item);

void addTo(ModuleRegistry& registry);

}  // namespace ImportReader

}  // namespace talvo
