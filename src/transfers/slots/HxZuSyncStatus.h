#pragma once

// The sync status of each photo of a catalog in the slot store. It names what has to be sent next:
// "metadata", "renditions", "proxies" and "master", in this order. After that it is "done". If
// anything was refused, it is "error".
//
//   Behavior<Value> status = HxZuSyncStatus::syncStatusForAssetB(index, assetId);
//
// The status is in the table `zuSyncStatusForUI` of the catalog's index. The index has this table
// if the app keeps its documents in the slot store, or if the host adds the filter
// "HxZuSyncStatus.filterIndexDefinitions" to "ZuCatalogIndexDefinitions.tableDefinitions".
// HxZuBinaryUploadUtils.h decides which binaries have to be sent.

#include "indexstore/HxIndexStore.h"

namespace talvo {

class HxIndexStoreSchema;
class ModuleRegistry;

namespace HxZuSyncStatus {

/// Registers the filter.
void addTo(ModuleRegistry& registry);
void generateIndexSchema(HxIndexStoreSchema& schema);

// These behaviours are unknown until the index has answered.

/// The number of photos that aren't "done".
Behavior<Value> countAssetsToBeUploadedB(HxIndexStore& index);
/// The number of photos with "metadata" to send, which is all that HxZuSyncPeer.h sends, or with an
/// "error". An error may only mean that the service couldn't be reached, and the photo still waits.
Behavior<Value> countEditsToBeUploadedB(HxIndexStore& index);
Behavior<Value> syncStatusForAssetB(HxIndexStore& index, std::string_view assetId);

}  // namespace HxZuSyncStatus

}  // namespace talvo
