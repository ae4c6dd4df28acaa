#pragma once

// Removes original files that belong to no photo. Such a file is left when the app is killed after
// it has imported or downloaded the file, but before the photo's document contains the path. A file
// in the documents folder is moved to the trash, but only if the catalog has the same original in
// another file of its own; otherwise this may be the only copy. A file in the caches folder is
// deleted, since the service has it.

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::StrayOriginals {

/// Resolves with the paths of all files that belong to no photo now. Some may belong to an import
/// that is still running, which stores the file a moment before the photo.
Promise<Table> findP(ZuDocStore& documents, HxIndexStore& index);
/// Removes the files at these paths, except those that belong to a photo by now.
Promise<void> removeP(ZuDocStore& documents, HxIndexStore& index, Table paths);

}  // namespace talvo::StrayOriginals
