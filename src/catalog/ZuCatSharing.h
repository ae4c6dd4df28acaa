#pragma once

// Sharing a photo or an album by a web link. What is shared belongs to a space, for which the
// service has an address where people see it. (ZuCatAlbumSharing.h says who may see an album.)
//
// There are two ways: `shareAssetP` and `shareAlbumP` only write documents, so they work offline,
// and the next sync makes the space; `createSharedAssetUrlP` and `createSharedAlbumUrlP` ask the
// service at once and wait for the link.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatSharing {

using Text = std::string_view;
using Subtype = std::optional<std::string>;

// The kind is "asset" or "album"; another one raises an Error. Below are the same functions for one
// of the two.

// At the next sync.

/// Gives the space's id; that of the present one for what is shared already.
Running<std::string> shareAssetOrAlbum(Catalog& catalog, Text kind, Text id,
                                       const Subtype& subtype = {});
/// ("error", "album is not shared") and the like for what isn't.
Running<void> unshareAssetOrAlbumP(Catalog& catalog, Text kind, Text id);

// At once.

/// The space's id, its link if there is one yet, and whether this has made it.
using SharedUrl = Running<std::string, Value, bool>;
SharedUrl createSharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id);
Running<void> unshareAssetOrAlbumAndWaitP(Catalog& catalog, Text kind, Text id);

// How it stands.

Behavior<bool> isAssetOrAlbumSharedB(Catalog& catalog, Text kind, Text id);
Promise<bool> isAssetOrAlbumSharedP(Catalog& catalog, Text kind, Text id);

/// The link; absent while there is none. Who knows the id of the space can name it.
Behavior<Value> sharedAssetOrAlbumUrlB(Catalog& catalog, Text kind, Text id, Text spaceId = {});
enum class Link : bool { ifThere, onceThere };
Promise<Value> sharedAssetOrAlbumUrlP(Catalog& catalog, Text kind, Text id,
                                      Link which = Link::ifThere);

/// The id of the album's space; absent while there is none.
Behavior<Value> albumSpaceIdB(Catalog& catalog, Text albumId);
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
inline Behavior<Value> sharedAssetUrlB(Catalog& catalog, Text id, Text spaceId = {}) {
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
inline Behavior<Value> sharedAlbumUrlB(Catalog& catalog, Text id, Text spaceId = {}) {
  return sharedAssetOrAlbumUrlB(catalog, "album", id, spaceId);
}
inline Promise<Value> sharedAlbumUrlP(Catalog& catalog, Text id, Link which = Link::ifThere) {
  return sharedAssetOrAlbumUrlP(catalog, "album", id, which);
}

}  // namespace talvo::ZuCatSharing
