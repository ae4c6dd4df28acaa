#pragma once

// The value of a model that shows a grid of photos.

#include "reactive/LkReactive.h"

namespace talvo::AssetList {

/// Converts a collection info (catalog/ZuCatCollectionQueries.h) to a record of:
///   photos    the list; absent until it is known
///   listHash  changes with the photos and their order; absent while there are none
/// The record only changes if the grid looks different: other photos, another order, or another
/// shape of a photo. Closing the result closes `collectionInfo`.
Behavior<Table> assetListModelB(const Behavior<Table>& collectionInfo);
/// Converts a collection info to the same record as `assetListModelB`, which here also changes when
/// any other field of a photo changes.
Behavior<Table> everyChangeB(const Behavior<Table>& collectionInfo);

}  // namespace talvo::AssetList
