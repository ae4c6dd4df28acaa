#pragma once

// The fields of a space, which is what can be reached by one web link, and of the assets, albums
// and users that belong to it.

#include "documents/Document.h"

namespace talvo::SpaceFields {

using Text = std::string_view;

inline constexpr Field<Text> space{"space", "_id"};
inline constexpr Field<Text> asset{"asset", "_id"};
inline constexpr Field<Text> album{"album", "_id"};
inline constexpr Field<Text> user{"user", "_id"};
inline constexpr Field<Text> userEmail{"user", "email"};

// Fields of the space itself.
inline constexpr Field<bool> allowsDownloads{"download"};
inline constexpr Field<bool> requiresLogin{"private"};
inline constexpr Field<Text> webLink{"links", "/rels/web_space", "href"};
// The shared album or asset, until the service has the space.
inline constexpr Field<Text> localAlbum{"_localOnly", "album", "albumId"};
inline constexpr Field<Text> localAsset{"_localOnly", "asset", "assetId"};

}  // namespace talvo::SpaceFields
