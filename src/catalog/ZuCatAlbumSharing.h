#pragma once

// Who may see a shared album, and whether they may download its photos. (ZuCatSharing.h shares it.)
// These change documents, so they work offline; invitations stay on this device.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAlbumSharing {

/// Shares the album first, if it isn't yet. The e-mail addresses are a list.
Promise<void> inviteUsersToAlbumP(Catalog& catalog, std::string_view albumId, const Table& emails,
                                  std::optional<std::string> subtype = {});
Promise<void> removeUsersFromAlbumP(Catalog& catalog, std::string_view albumId,
                                    const Table& emails);

// Settings of what is shared: ("error", "AlbumNotShared") and absent for other albums.

Promise<void> setRequireLoginForAlbumP(Catalog& catalog, std::string_view albumId, bool isRequired);
Promise<void> setAllowDownloadsForAlbumP(Catalog& catalog, std::string_view albumId,
                                         bool isAllowed);
Behavior<Value> getRequireLoginForAlbumB(Catalog& catalog, std::string_view albumId);
Behavior<Value> getAllowDownloadsForAlbumB(Catalog& catalog, std::string_view albumId);
Promise<Value> getAllowDownloadsForAlbumP(Catalog& catalog, std::string_view albumId);

}  // namespace talvo::ZuCatAlbumSharing
