#pragma once

// Originals that no photo names: an import has copied one, and the app was killed before the photo
// was in the catalog. They go to the trash, but only if the catalog has the same original once
// more, since it may have been the only copy.

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::StrayOriginals {

/// The paths of files that no photo names now. In an import, a file is there a moment before its
/// photo.
Promise<Table> findP(ZuDocStore& documents, HxIndexStore& index);
/// Removes those that still have no photo.
Promise<void> removeP(ZuDocStore& documents, HxIndexStore& index, Table paths);

}  // namespace talvo::StrayOriginals
