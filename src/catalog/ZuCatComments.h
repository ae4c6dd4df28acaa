#pragma once

// Comments on photos. One belongs to the photo in the catalog, or to the photo in a shared album,
// where the album's guests see it too.
//
// A comment is a record of `id`, `body`, `created` and `author`, which has `id`, `firstName`,
// `lastName` and `fullName`.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatComments {

/// Gives the comment's id; ("error", "Album is not shared") for another album. An empty album id
/// means the catalog. Raises an Error for an empty text.
Running<std::string> addCommentP(Catalog& catalog, std::string_view albumId,
                                 std::string_view assetId, std::string_view body);
Running<void> deleteCommentP(Catalog& catalog, std::string_view commentId);

/// Of which comments: "all", "catalog", "archived" (of an album that isn't shared any more, or has
/// lost the photo), or albums' ids.
using Sources = std::vector<std::string>;

/// How many there are, and how many of these the user has written. Absent until the index answers.
Behavior<Value, Value> getNumCommentsOnAssetB(Catalog& catalog, std::string_view assetId,
                                              const Sources& sources = {"all"});
/// A list of groups, each a record of `source` ("space", "catalog" or "archived"), `comments`, and
/// for albums `albumId`, `albumName` and `updateTimeStamp`. Shared albums with the photo are there
/// also without comments.
Behavior<Value> getCommentsOnAssetB(Catalog& catalog, std::string_view assetId,
                                    const Sources& sources);
/// A list, the oldest first.
Behavior<Table> getCommentsOnAlbumAssetB(Catalog& catalog, std::string_view albumId,
                                         std::string_view assetId);

/// The columns from which `formatComment` makes a comment, behind that of its id.
inline constexpr const char* kCommentFields =
    "body, created, author_first_name, author_last_name, author_full_name, author_id";
Table formatComment(const Row& row, size_t bodyColumn = 5);

}  // namespace talvo::ZuCatComments
