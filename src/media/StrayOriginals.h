#pragma once

// Gives originals back to their photos after a catalog's documents were lost
// (docstore/overlay/OverlayDatabase.h). The sync brings the documents again, but they no longer
// name the files on this device.

#include "docstore/overlay/ZuDocStore.h"
#include "indexstore/HxIndexStore.h"

namespace talvo::StrayOriginals {

/// Does nothing until the sync has brought all documents, and once the originals were given back.
/// Records those that belong to no photo, since the service doesn't have these photos: they have to
/// be imported again (models/ImportUnknownOriginals.h).
Promise<void> giveBackP(Ref<ZuDocStore> documents, Ref<HxIndexStore> index);

}  // namespace talvo::StrayOriginals
