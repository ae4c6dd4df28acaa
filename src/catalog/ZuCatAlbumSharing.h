#pragma once

// Settings of a shared album: who may see it, and whether they may download its photos.
// (ZuCatSharing.h shares an album.) These functions change documents, so they work offline.
// Invitations aren't sent to the service; they are only stored on this device.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAlbumSharing {

/// Invites people to an album, by a list of e-mail addresses. Shares the album first if needed,
/// with this `subtype` (ZuCatSharing.h).
Running<void> inviteUsersToAlbumP(Catalog& catalog, std::string albumId, Table emails,
                                  std::optional<std::string> subtype = {});
Running<void> removeUsersFromAlbumP(Catalog& catalog, std::string albumId, Table emails);

// If the album isn't shared, setting any of these fails with "AlbumNotShared", and reading it gives
// an absent value.

Running<void> setRequireLoginForAlbumP(Catalog& catalog, std::string_view albumId, bool isRequired);
Running<void> setAllowDownloadsForAlbumP(Catalog& catalog, std::string_view albumId,
                                         bool isAllowed);
Behavior<Value> getRequireLoginForAlbumB(Catalog& catalog, std::string_view albumId);
Behavior<Value> getAllowDownloadsForAlbumB(Catalog& catalog, std::string_view albumId);
Promise<Value> getAllowDownloadsForAlbumP(Catalog& catalog, std::string albumId);

}  // namespace talvo::ZuCatAlbumSharing
