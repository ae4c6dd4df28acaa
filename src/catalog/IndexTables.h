#pragma once

// The parts of ZuCatalogIndexDefinitions: tables with the further indexes that their readers need.
// indexstore/HxIndexStoreSchema.h says how to declare one, and what to do when its map changes.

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

// What several maps ask of a document.

inline bool isLive(const Table& document, std::string_view type) {
  return Document::typeOf(document) == type && !Document::isDeleted(document);
}
/// Whether it is an asset that can be shown: there is a thumbnail, here or on the service.
bool hasThumbnail(const Table& document);

}  // namespace talvo::IndexTables
