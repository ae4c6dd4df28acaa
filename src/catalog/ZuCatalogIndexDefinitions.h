#pragma once

// What a catalog's index holds: twenty tables, made of the catalog's documents, from which every
// screen, the sync and the caches read.
//
//   coreInfo                         the grid: each asset that can be shown
//   coreMD5, selectedPhotos, tags    its cached pictures; the selection; keywords, people, places
//   zuUploadStatus                   what has still to be sent, in which order
//   zuUploadStatusForView            the same for people
//   importSource, autoImportLog      what was imported before
//   cacheReferences, nonOriginalsCacheReferences        what the caches hold
//   missingOriginals, currentOriginalsInDocuments       which originals are here, or should be
//   albums, album_asset              albums and what is in them; also the favourites, see below
//   space_asset, space_album, space_user                what is shared by web links
//   comment, favorite_activity, new_asset_activity      the social side
//
// In album_asset the album "favorites" has every photo that somebody likes, and "favorites"
// followed by a user's id those that this user likes.
//
// A deleted comment stays in comment until the service has heard of it, with nothing but the user
// who deleted it.
//
// Other members write these documents too: what doesn't fit into a column is NULL, and no document
// stops a table.
//
// The host may change the definition before any catalog opens, through two capability filters.
// "ZuCatalogIndexDefinitions.tableDefinitions" gets the tables by their names, and gives those that
// there are to be. Each is a record of what IndexTable has; its `map` is a function of a document,
// and of a function that takes the values of a row. "ZuCatalogIndexDefinitions.indexDefinitions"
// does the same with the further indexes' SQL.

#include "docstore/DocumentStore.h"
#include "indexstore/HxIndexStore.h"
#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class ModuleRegistry;

namespace ZuCatalogIndexDefinitions {

/// Makes the definition known to index stores under this module's name.
void addTo(ModuleRegistry& registry);
HxIndexStoreSchema indexStoreSchema();
/// The index over a catalog's documents.
Ref<HxIndexStore> indexOver(const DocumentStore::Opened& documents);

}  // namespace ZuCatalogIndexDefinitions

}  // namespace talvo
