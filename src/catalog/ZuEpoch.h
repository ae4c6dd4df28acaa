#pragma once

// The current epoch of a catalog's caches. HxZuRenditionServerUtils.h says what epochs are for.

#include <optional>

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuEpoch {

/// A number from 1 on; absent until the index has answered. All who ask share one query.
Behavior<Value> cacheEpochB(Catalog& catalog);
/// For the record of a file that has just come.
std::optional<int64_t> currentEpoch(Catalog& catalog);

}  // namespace talvo::ZuEpoch
