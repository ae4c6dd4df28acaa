#pragma once

// How recently the files in a catalog's caches were used, so that purging begins with the oldest.
// (Pictures come from media/HxZuRenditionServer.h.) Time is counted in epochs: the current one ends
// when the files that were used in it add up to a limit.
//
// Using a file moves its record into the current epoch; that costs at most one write an epoch.

#include <optional>

#include "catalog/ZuCatalogService.h"

namespace talvo::HxZuRenditionServerUtils {

/// The current epoch: a number from 1 on; absent until the index has answered. (ZuEpoch.h has that
/// of an open catalog.)
Behavior<Value> cacheEpochB(HxIndexStore& index);

/// Under which relation the service has a rendition of an asset, such as "/rels/master"; and
/// whether that is a "thumbnail", a "preview" or a "master". Nothing for other names.
std::optional<std::string> zuLinkNameForRenditionName(std::string_view renditionName);
std::optional<std::string_view> renditionKindForRenditionName(std::string_view renditionName);

/// Thumbnails don't count: they are never purged by age.
bool shouldTouchRendition(std::string_view renditionName);
/// Notes in the asset's document that the file was used now. The name is that of its record, such
/// as "preview" or "original".
void touchRendition(Catalog& catalog, std::string_view assetId, std::string_view renditionName);

}  // namespace talvo::HxZuRenditionServerUtils
