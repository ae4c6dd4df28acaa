#pragma once

// Records how recently the files in a catalog's caches were used, so that those which haven't been
// used for the longest time are purged first. (Pictures come from media/HxZuRenditionServer.h.) The
// time of use isn't recorded by the clock, but as an *epoch*: the number of a period that ends when
// the files used in it reach a total size. So a file of epoch 3 was used before one of epoch 5.
//
// Using a file moves its record into the current epoch. This costs at most one write per file and
// epoch. (In extras/LkLifoLater.h, an epoch is something else: a group of requests that wait for
// their turn.)

#include <optional>

#include "catalog/ZuCatalogService.h"

namespace talvo::HxZuRenditionServerUtils {

/// The number of the current epoch, from 1 on. Absent until the index has answered. For an open
/// catalog, use ZuEpoch.h.
Behavior<std::optional<int64_t>> cacheEpochB(HxIndexStore& index);

/// Returns the link relation of a rendition in the service's documents, such as "/rels/master".
/// Returns std::nullopt for an unknown rendition.
std::optional<std::string> zuLinkNameForRenditionName(std::string_view renditionName);
/// Returns whether a rendition is a "thumbnail", a "preview" or a "master". Returns std::nullopt
/// for an unknown rendition.
std::optional<std::string_view> renditionKindForRenditionName(std::string_view renditionName);

/// Returns whether the use of this rendition is recorded. The use of thumbnails isn't, since they
/// are never purged by age.
bool shouldTouchRendition(std::string_view renditionName);
/// Records in the asset's document that a cached file was used in the current epoch.
/// `renditionName` is the name of the file's record there, such as "preview" or "original".
void touchRendition(Catalog& catalog, std::string_view assetId, std::string_view renditionName);

}  // namespace talvo::HxZuRenditionServerUtils
