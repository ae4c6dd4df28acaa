#pragma once

// Shares a photo or an album by a web link. Each of them gets a space, for which the service has a
// web page. (ZuCatAlbumSharing.h says who may see an album.)
//
// There are two ways. `shareAssetP` and `shareAlbumP` only write documents, so they work offline,
// and the next sync creates the space on the service. `createSharedAssetUrlP` and
// `createSharedAlbumUrlP` send a request immediately and wait for the link.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSharing {

using Text = std::string_view;
/// A text that is stored with a new space. It has no meaning for this app.
using Subtype = std::optional<std::string>;

// For these functions, `kind` is "asset" or "album"; anything else raises an Error. Further below
// are the same functions for only one kind.

// These functions write documents, which the next sync sends.

/// Shares a photo or album and resolves with the id of its space. If it is shared already, this is
/// the existing space.
Running<std::string> shareAssetOrAlbum(Catalog& catalog, Text kind, Text id,
                                       const Subtype& subtype = {});
/// Ends the sharing. Fails with "album is not shared" or "asset is not shared" if there is none.
Running<void> unshareAssetOrAlbumP(Catalog& catalog, Text kind, Text id);

// These functions send a request to the service immediately.

/// The id of the space, its link (absent if there is none yet), and whether this call has created
/// the space.
using SharedUrl = Running<std::string, Value, bool>;
SharedUrl createSharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id);
/// Ends the sharing. Unlike `unshareAssetOrAlbumP`, succeeds if there is none.
Running<void> unshareAssetOrAlbumAndWaitP(Catalog& catalog, Text kind, Text id);

// The present state.

Behavior<bool> isAssetOrAlbumSharedB(Catalog& catalog, Text kind, Text id);
Promise<bool> isAssetOrAlbumSharedP(Catalog& catalog, Text kind, Text id);

/// The web link; absent while there is none. If the caller knows the space's id, it needn't be
/// looked up.
Behavior<std::optional<std::string>> sharedAssetOrAlbumUrlB(Catalog& catalog, Text kind, Text id,
                                                            Text spaceId = {});
/// Whether to resolve with an absent value if there is no link yet, or to wait for one.
enum class Link : bool { ifThere, onceThere };
Promise<Value> sharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id,
                                      Link which = Link::ifThere);

/// The id of the album's space; absent while there is none.
Behavior<std::optional<std::string>> albumSpaceIdB(Catalog& catalog, Text albumId);
Promise<Value> albumSpaceIdP(Catalog& catalog, Text albumId);

// Photos.

inline Running<std::string> shareAssetP(Catalog& catalog, Text id, const Subtype& subtype = {}) {
  return shareAssetOrAlbum(catalog, "asset", id, subtype);
}
inline Running<void> unshareAssetP(Catalog& catalog, Text id) {
  return unshareAssetOrAlbumP(catalog, "asset", id);
}
inline SharedUrl createSharedAssetUrlP(Catalog& catalog, Text id) {
  return createSharedAssetOrAlbumUrlP(catalog, "asset", id);
}
inline Running<void> unshareAssetAndWaitP(Catalog& catalog, Text id) {
  return unshareAssetOrAlbumAndWaitP(catalog, "asset", id);
}
inline Behavior<bool> isAssetSharedB(Catalog& catalog, Text id) {
  return isAssetOrAlbumSharedB(catalog, "asset", id);
}
inline Promise<bool> isAssetSharedP(Catalog& catalog, Text id) {
  return isAssetOrAlbumSharedP(catalog, "asset", id);
}
inline Behavior<std::optional<std::string>> sharedAssetUrlB(Catalog& catalog, Text id,
                                                            Text spaceId = {}) {
  return sharedAssetOrAlbumUrlB(catalog, "asset", id, spaceId);
}
inline Promise<Value> sharedAssetUrlP(Catalog& catalog, Text id, Link which = Link::ifThere) {
  return sharedAssetOrAlbumUrlP(catalog, "asset", id, which);
}

// Albums.

inline Running<std::string> shareAlbumP(Catalog& catalog, Text id, const Subtype& subtype = {}) {
  return shareAssetOrAlbum(catalog, "album", id, subtype);
}
inline Running<void> unshareAlbumP(Catalog& catalog, Text id) {
  return unshareAssetOrAlbumP(catalog, "album", id);
}
inline SharedUrl createSharedAlbumUrlP(Catalog& catalog, Text id) {
  return createSharedAssetOrAlbumUrlP(catalog, "album", id);
}
inline Running<void> unshareAlbumAndWaitP(Catalog& catalog, Text id) {
  return unshareAssetOrAlbumAndWaitP(catalog, "album", id);
}
inline Behavior<bool> isAlbumSharedB(Catalog& catalog, Text id) {
  return isAssetOrAlbumSharedB(catalog, "album", id);
}
inline Promise<bool> isAlbumSharedP(Catalog& catalog, Text id) {
  return isAssetOrAlbumSharedP(catalog, "album", id);
}
inline Behavior<std::optional<std::string>> sharedAlbumUrlB(Catalog& catalog, Text id,
                                                            Text spaceId = {}) {
  return sharedAssetOrAlbumUrlB(catalog, "album", id, spaceId);
}
inline Promise<Value> sharedAlbumUrlP(Catalog& catalog, Text id, Link which = Link::ifThere) {
  return sharedAssetOrAlbumUrlP(catalog, "album", id, which);
}

}  // namespace talvo::ZuCatSharing
