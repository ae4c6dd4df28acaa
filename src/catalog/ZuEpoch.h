#pragma once

// The current epoch of a catalog's caches: the number of the period in which files are being used
// now. HxZuRenditionServerUtils.h says what epochs are for.

#include <optional>

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuEpoch {

/// The number of the current epoch, from 1 on. Absent until the index has answered. All callers
/// share one query.
Behavior<Value> cacheEpochB(Catalog& catalog);
/// Returns the current epoch, for the record of a file that was just saved. Returns std::nullopt if
/// it isn't known yet.
std::optional<int64_t> currentEpoch(Catalog& catalog);

}  // namespace talvo::ZuEpoch
