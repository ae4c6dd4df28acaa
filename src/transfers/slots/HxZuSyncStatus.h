#pragma once

// What is still to be sent of each photo, for a catalog in the slot store: "metadata",
// "renditions", "proxies" and "master" in this order, then "done"; or "error" when something of it
// was refused.
//
//   Behavior<Value> status = HxZuSyncStatus::syncStatusForAssetB(index, assetId);
//
// The catalog's index has the table for it, `zuSyncStatusForUI`, when the app keeps its documents
// in that store, or the host adds the filter "HxZuSyncStatus.filterIndexDefinitions" to
// "ZuCatalogIndexDefinitions.tableDefinitions". HxZuBinaryUploadUtils.h says which binaries there
// are to send.

#include "indexstore/HxIndexStore.h"

namespace talvo {

class HxIndexStoreSchema;
class ModuleRegistry;

namespace HxZuSyncStatus {

/// Makes the filter known.
void addTo(ModuleRegistry& registry);
void generateIndexSchema(HxIndexStoreSchema& schema);

// Both are unknown until the index has answered.

/// How many photos aren't done.
Behavior<Value> countAssetsToBeUploadedB(HxIndexStore& index);
/// How many of them have "metadata" to send: all that HxZuSyncPeer.h sends.
Behavior<Value> countEditsToBeUploadedB(HxIndexStore& index);
Behavior<Value> syncStatusForAssetB(HxIndexStore& index, std::string_view assetId);

}  // namespace HxZuSyncStatus

}  // namespace talvo
