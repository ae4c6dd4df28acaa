#pragma once

// The photos of a grid, as screens get them.

#include "catalog/ZuCatalogService.h"

namespace talvo::AssetList {

/// From a collection info (catalog/ZuCatCollectionQueries.h), which closes with the result:
///   photos    the list; absent until it is known
///   listHash  changes with the photos and their order
/// It changes only when the grid looks different: other photos, another order or another shape.
Behavior<Table> assetListModelB(const Behavior<Table>& collectionInfo);
/// The same, but it changes with anything that is told of the photos.
Behavior<Table> everyChangeB(const Behavior<Table>& collectionInfo);

}  // namespace talvo::AssetList
