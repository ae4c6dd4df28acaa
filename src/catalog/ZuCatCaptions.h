#pragma once

// The captions of photos.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatCaptions {

/// Sets the photo's caption. An empty text removes it.
Running<void> setAssetCaptionP(Catalog& catalog, std::string_view assetId,
                               std::string_view caption);
inline Running<void> removeAssetCaptionP(Catalog& catalog, std::string_view assetId) {
  return setAssetCaptionP(catalog, assetId, "");
}
/// Resolves with the photo's caption; absent if it has none.
Promise<Value> getAssetCaptionP(Catalog& catalog, std::string_view assetId);
/// The photo's caption; absent if it has none.
Behavior<Value> getAssetCaptionB(Catalog& catalog, std::string_view assetId);

}  // namespace talvo::ZuCatCaptions
