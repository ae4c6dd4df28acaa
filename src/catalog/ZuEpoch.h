#pragma once

// The current epoch of a catalog's caches. An epoch is the number of a period of time;
// HxZuRenditionServerUtils.h says what it is for.

#include <optional>

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuEpoch {

/// The number of the current epoch, from 1 on. Absent until the index has answered. All callers
/// share one query.
Behavior<std::optional<int64_t>> cacheEpochB(Catalog& catalog);
/// Returns the current epoch, for the record of a file that was just saved. Returns std::nullopt if
/// it isn't known yet.
std::optional<int64_t> currentEpoch(Catalog& catalog);

}  // namespace talvo::ZuEpoch
