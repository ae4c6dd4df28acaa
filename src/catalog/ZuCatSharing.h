#pragma once

// Sharing a photo or an album by a web link. What is shared belongs to a space, for which the
// service has an address where people see it. (ZuCatAlbumSharing.h says who may see an album.)
//
// There are two ways: `shareAssetP` and `shareAlbumP` only write documents, so they work offline,
// and the next sync makes the space; `createSharedAssetUrlP` and `createSharedAlbumUrlP` ask the
// service at once and wait for the link.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSharing {

// At the next sync.

/// Gives the space's id; that of the present one for what is shared already.
Running<std::string> shareAssetP(Catalog& catalog, std::string_view assetId,
                                 const std::optional<std::string>& subtype = {});
Running<std::string> shareAlbumP(Catalog& catalog, std::string_view albumId,
                                 const std::optional<std::string>& subtype = {});
/// ("error", "album is not shared") and the like for what isn't.
Running<void> unshareAssetP(Catalog& catalog, std::string_view assetId);
Running<void> unshareAlbumP(Catalog& catalog, std::string_view albumId);

// At once.

/// The space's id, its link if there is one yet, and whether this has made it.
using SharedUrl = Running<std::string, Value, bool>;
SharedUrl createSharedAssetUrlP(Catalog& catalog, std::string_view assetId);
SharedUrl createSharedAlbumUrlP(Catalog& catalog, std::string_view albumId);
Running<void> unshareAssetAndWaitP(Catalog& catalog, std::string_view assetId);
Running<void> unshareAlbumAndWaitP(Catalog& catalog, std::string_view albumId);

// How it stands.

Behavior<bool> isAssetSharedB(Catalog& catalog, std::string_view assetId);
Behavior<bool> isAlbumSharedB(Catalog& catalog, std::string_view albumId);
Promise<bool> isAssetSharedP(Catalog& catalog, std::string_view assetId);
Promise<bool> isAlbumSharedP(Catalog& catalog, std::string_view albumId);

/// The link; absent while there is none. Who knows the id of the space can name it.
Behavior<Value> sharedAssetUrlB(Catalog& catalog, std::string_view assetId,
                                std::string_view spaceId = {});
Behavior<Value> sharedAlbumUrlB(Catalog& catalog, std::string_view albumId,
                                std::string_view spaceId = {});
enum class Link : bool { ifThere, onceThere };
Promise<Value> sharedAssetUrlP(Catalog& catalog, std::string_view assetId,
                               Link which = Link::ifThere);
Promise<Value> sharedAlbumUrlP(Catalog& catalog, std::string_view albumId,
                               Link which = Link::ifThere);

/// The id of the album's space; absent while there is none.
Behavior<Value> albumSpaceIdB(Catalog& catalog, std::string_view albumId);
Promise<Value> albumSpaceIdP(Catalog& catalog, std::string_view albumId);

}  // namespace talvo::ZuCatSharing
