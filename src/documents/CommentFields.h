#pragma once

// The fields of a comment on an asset. Until the service has the comment, they are under
// `_localOnly`.

#include "documents/Document.h"

namespace talvo::CommentFields {

using Text = std::string_view;

inline constexpr Field<Text> body{"body"};
inline constexpr Field<Text> asset{"asset", "_id"};
/// The space in which the comment was made; the number 0 stands for the catalog itself.
inline constexpr Field<Value> space{"space", "_id"};
inline constexpr Field<Table> author{"author"};  ///< `_id`, `first_name`, `last_name`, `full_name`

inline constexpr Field<Text> localAsset{"_localOnly", "assetId"};
inline constexpr Field<Value> localSpace{"_localOnly", "spaceId"};
inline constexpr Field<Text> localCreated{"_localOnly", "created"};
inline constexpr Field<Table> localAuthor{"_localOnly", "author"};
/// The id of the user who has deleted the comment on this device.
inline constexpr Field<Text> deletedBy{"_localOnly", "deletedBy"};

}  // namespace talvo::CommentFields
