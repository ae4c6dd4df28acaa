#pragma once

// Comments on photos. A comment is made either on the photo in the catalog, or on the photo in a
// shared album, where the album's guests see the comment, too.
//
// A comment is a record of `id`, `body`, `created` and `author`, which has `id`, `firstName`,
// `lastName` and `fullName`.

#include "catalog/ZuCatalogService.h"

namespace talvo::ZuCatComments {

/// Adds a comment and resolves with its id. With an empty album id, the comment is made on the
/// photo in the catalog. Fails with "Album is not shared" if the album isn't. Raises an Error for
/// an empty text.
Running<std::string> addCommentP(Catalog& catalog, std::string_view albumId,
                                 std::string_view assetId, std::string_view body);
Running<void> deleteCommentP(Catalog& catalog, std::string_view commentId);

/// Which comments are wanted: "all"; "catalog" for those on the photo in the catalog; "archived"
/// for those from an album that isn't shared any more or no longer has the photo, and also for
/// those on the photo in the catalog; or ids of albums.
using Sources = std::vector<std::string>;

/// The number of comments on a photo, and how many of these the user has written. Absent until the
/// index has answered.
Behavior<std::optional<int64_t>, std::optional<int64_t>> getNumCommentsOnAssetB(
    Catalog& catalog, std::string_view assetId, const Sources& sources = {"all"});
/// The comments on a photo, as a list of groups. A group is a record of `source` ("space",
/// "catalog" or "archived"), `comments`, and for albums `albumId`, `albumName` and
/// `updateTimeStamp`. Each shared album that has the photo is a group, even if it has no comments
/// or isn't in `sources`. Absent until the index has answered.
Behavior<std::optional<Table>> getCommentsOnAssetB(Catalog& catalog, std::string_view assetId,
                                                   const Sources& sources);
/// The comments on a photo in a shared album, as a list, oldest first.
Behavior<Table> getCommentsOnAlbumAssetB(Catalog& catalog, std::string_view albumId,
                                         std::string_view assetId);

/// The columns that `formatComment` reads, from `bodyColumn` on. The comment's id has to be the
/// row's first column.
inline constexpr const char* kCommentFields =
    "body, created, author_first_name, author_last_name, author_full_name, author_id";
Table formatComment(const Row& row, size_t bodyColumn = 5);

}  // namespace talvo::ZuCatComments
