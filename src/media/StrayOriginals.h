#pragma once

// Originals that no photo names: the app was killed when an import had copied one, or when one had
// come among the caches, and the photo's document didn't say so yet. Those of imports go to the
// trash, but only if the catalog has the same original once more, since it may have been the only
// copy. What lies among the caches is deleted: the service has it.

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::StrayOriginals {

/// The paths of files that no photo names now. In an import, a file is there a moment before its
/// photo.
Promise<Table> findP(ZuDocStore& documents, HxIndexStore& index);
/// Removes those that still have no photo.
Promise<void> removeP(ZuDocStore& documents, HxIndexStore& index, Table paths);

}  // namespace talvo::StrayOriginals
