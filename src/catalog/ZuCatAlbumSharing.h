#pragma once

// Who may see a shared album, and whether they may download its photos. (ZuCatSharing.h shares it.)
// These change documents, so they work offline; invitations stay on this device.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatAlbumSharing {

/// Shares the album first, if it isn't yet. The e-mail addresses are a list.
Running<void> inviteUsersToAlbumP(Catalog& catalog, std::string albumId, Table emails,
                                  std::optional<std::string> subtype = {});
Running<void> removeUsersFromAlbumP(Catalog& catalog, std::string albumId, Table emails);

// Settings of what is shared: ("error", "AlbumNotShared") and absent for other albums.

Running<void> setRequireLoginForAlbumP(Catalog& catalog, std::string_view albumId, bool isRequired);
Running<void> setAllowDownloadsForAlbumP(Catalog& catalog, std::string_view albumId,
                                         bool isAllowed);
Behavior<Value> getRequireLoginForAlbumB(Catalog& catalog, std::string_view albumId);
Behavior<Value> getAllowDownloadsForAlbumB(Catalog& catalog, std::string_view albumId);
Promise<Value> getAllowDownloadsForAlbumP(Catalog& catalog, std::string albumId);

}  // namespace talvo::ZuCatAlbumSharing
