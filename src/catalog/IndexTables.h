#pragma once

// The tables of ZuCatalogIndexDefinitions.h, in four groups, with the SQL indexes that their
// queries need. indexstore/HxIndexStoreSchema.h says how to declare a table, and what to do when
// its `map` function changes.

#include <string_view>
#include <vector>

#include "documents/AssetFields.h"
#include "indexstore/HxIndexStoreSchema.h"

namespace talvo::IndexTables {

struct Definition {
  std::vector<IndexTable> tables;
  std::vector<std::string> indexes;  ///< CREATE INDEX statements
};

Definition ofAssets();     ///< coreInfo, coreMD5, selectedPhotos
Definition ofTags();       ///< tags
Definition ofTransfers();  ///< what has to be sent, fetched or purged, and what was imported
Definition ofSharing();    ///< albums, spaces, comments and activity

// Helpers for `map` functions, which make a table's rows from a document.

inline bool isLive(const Table& document, std::string_view type) {
  return Document::typeOf(document) == type && !Document::isDeleted(document);
}
/// Returns whether the document is an asset with a thumbnail, on this device or on the service. The
/// asset may have been deleted.
bool hasThumbnail(const Table& document);

}  // namespace talvo::IndexTables
