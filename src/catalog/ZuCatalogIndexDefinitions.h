#pragma once

// The tables of a catalog's index. There are twenty, made from the catalog's documents. All
// screens, the sync and the caches read them.
//
//   coreInfo                         the grid: each asset that can be shown
//   coreMD5, selectedPhotos, tags    its cached pictures; the selection; keywords, people, places
//   zuUploadStatus                   what has still to be sent, in which order
//   zuUploadStatusForView            the same, as screens show it
//   importSource, autoImportLog      what was imported before
//   cacheReferences, nonOriginalsCacheReferences        what the caches hold
//   missingOriginals, currentOriginalsInDocuments       which originals are here, or should be
//   albums, album_asset              albums and what is in them; also the favourites, see below
//   space_asset, space_album, space_user                what is shared by web links
//   comment, favorite_activity, new_asset_activity      the social side
//
// In album_asset, the album "favorites" has every photo that somebody likes. An album whose id is
// "favorites" followed by a user's id has the photos that this user likes.
//
// A deleted comment stays in the table comment until the service knows that it was deleted. Its
// only value is then the user who deleted it.
//
// The documents are also written by other members. A value that doesn't fit into its column becomes
// NULL, and no document can keep a table from being filled.
//
// The host may change the definition before any catalog opens, through two filters
// (runtime/HxCapabilities.h). "ZuCatalogIndexDefinitions.tableDefinitions" gets the tables by name,
// and returns those that the index will have. Each table is a record with the fields of IndexTable.
// Its `map` is a function with two parameters: a document, and a function to call with the values
// of each row. "ZuCatalogIndexDefinitions.indexDefinitions" does the same with the SQL of the
// further indexes.

#include "docstore/DocumentStore.h"
#include "indexstore/HxIndexStore.h"
#include "indexstore/HxIndexStoreSchema.h"

namespace talvo {

class ModuleRegistry;

namespace ZuCatalogIndexDefinitions {

/// Registers the definition under this module's name, so that index stores find it.
void addTo(ModuleRegistry& registry);
HxIndexStoreSchema indexStoreSchema();
/// Opens the index of a catalog's documents. The caller has to close it.
Ref<HxIndexStore> indexOver(const DocumentStore::Opened& documents);

}  // namespace ZuCatalogIndexDefinitions

}  // namespace talvo
