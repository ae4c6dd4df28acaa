#pragma once

// The fields of an album, and of an asset's membership in one.

#include "documents/Document.h"

namespace talvo {

namespace AlbumFields {

using Text = std::string_view;

inline constexpr Field<Text> name{"name"};
/// The asset that the user has chosen as the album's cover.
inline constexpr Field<Text> cover{"cover", "_id"};
/// When this device last changed the album.
inline constexpr Field<Text> localUpdateTime{"_localOnly", "updateTimeStamp"};

}  // namespace AlbumFields

namespace AlbumAssetFields {

using Text = std::string_view;

inline constexpr Field<Text> album{"album", "_id"};
inline constexpr Field<Text> asset{"asset", "_id"};
// The album and the asset, until the service has the membership.
inline constexpr Field<Text> localAlbum{"_localOnly", "album", "_id"};
inline constexpr Field<Text> localAsset{"_localOnly", "asset", "_id"};
/// A URL that ends in the id of the user who has added the asset.
inline constexpr Field<Text> addedBy{"added_by"};

}  // namespace AlbumAssetFields

}  // namespace talvo
