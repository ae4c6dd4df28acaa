/*
 * Adds, deletes, counts and lists the comments on a photo. Changes are written as comment
 * documents through editP, while the reading functions are live queries on the catalog's index.
 * The count and the grouped list both append conditionFor to kJoined, so they select sources by
 * the same rule. Two kinds of order hold the parts together: arguments follow the placeholders in
 * the SQL, and groupsOf and formatComment read columns by position.
 */
#include "catalog/ZuCatComments.h"

#include <set>

#include "catalog/CatalogDocuments.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatSharing.h"
#include "core/HxArguments_uuid.h"
#include "documents/CommentFields.h"
#include "documents/UserFields.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using CatalogDocuments::editP;

Log& log() { return LkLogging::log("ZuCatalogService :: comments "); }

// Joins each comment with its album, and with the album's membership of the photo if there still is
// one.
constexpr const char* kJoined = R"(
    FROM comment
    LEFT JOIN space_album ON comment.spaceId == space_album.spaceId
    LEFT JOIN albums ON space_album.albumId == albums.id
    LEFT JOIN album_asset
      ON album_asset.albumId == space_album.albumId AND album_asset.assetId == comment.assetId
    WHERE comment.assetId == ?)";

/// Returns the SQL condition for these sources, and adds its values to `arguments`.
std::string conditionFor(const ZuCatComments::Sources& sources, Values& arguments) {
  // Starts with a false term, so that each source can add its own "OR". The set {"all"} gives "
  // AND ( 0 OR 1 )", and an empty set gives " AND ( 0 )", which selects no comments.
  std::string condition = " AND ( 0";
  for (const std::string& source : sources) {
    if (source == "all") {
      condition += " OR 1";
    } else if (source == "catalog") {
      condition += " OR comment.spaceId == 0";
    } else if (source == "archived") {
      condition += " OR comment.spaceId IS NULL OR album_asset.docId IS NULL";
    } else {
      // Any other source is taken as an album's id. Its value is added in the same step as its
      // placeholder, which keeps the two in the same order.
      condition += " OR space_album.albumId == ?";
      arguments.push(source);
    }
  }
  return condition + " )";
}

// A run of comments with the same source and the same album, as one entry of the resulting list.
struct Group {
  std::string source;
  Value albumId = {};  // also of an album that no longer has the photo
  Value albumName = {};
  Value updateTimeStamp = {};
  Table comments = {};
};

Value groupsOf(const Value& commentAnswer, const Value& albumAnswer) {
  const auto commentRows = rowsIn(commentAnswer), albumRows = rowsIn(albumAnswer);
  // Stays absent until both queries have answered, so that no list appears with a part of the
  // groups.
  if (!commentRows || !albumRows) return {};
  std::vector<Group> groups;
  std::set<std::string> albumsSeen;
  for (Row row : *commentRows) {
    const std::string source(row.text(1));
    const Value album = row.value(2);
    // Comparing with the last group is enough, because the query sorts by spaceId and so keeps the
    // comments of one space together. Archived comments of two albums form two groups, since their
    // album ids differ.
    if (groups.empty() || groups.back().source != source || groups.back().albumId != album)
      groups.push_back({source, album, row.value(3), row.value(4)});
    // Relies on the default `bodyColumn`, which has to match the five columns that kWithSources
    // puts before kCommentFields.
    groups.back().comments.append(ZuCatComments::formatComment(row));
    if (source == "space") albumsSeen.emplace(album.text());
  }
  // Adds the shared albums that have the photo but gave no comments, as groups with an empty list.
  for (Row row : *albumRows)
    if (!albumsSeen.contains(std::string(row.text(0))))
      groups.push_back({"space", row.value(0), row.value(1), row.value(2)});
  // Puts named groups first, in the order of the user's language, and those without a name last.
  // Two nameless groups count as equal, as a valid ordering needs, and the stable sort leaves them
  // as they were: "Oslo", none, "Bergen" becomes "Bergen", "Oslo", none.
  std::ranges::stable_sort(groups, [](const Group& a, const Group& b) {
    if (!a.albumName.isText() || !b.albumName.isText())
      return a.albumName.isText() && !b.albumName.isText();
    return LkStringUtils::localizedStringCompare(a.albumName.text(), b.albumName.text()) < 0;
  });
  // Archived groups keep the album's name but lose its id, as the photo is no longer in that
  // album.
  Table list;
  for (const Group& group : groups)
    list.append(Table{{"source", group.source},
                      {"albumId", group.source == "space" ? group.albumId : Value()},
                      {"albumName", group.albumName},
                      {"updateTimeStamp", group.updateTimeStamp},
                      {"comments", group.comments}});
  return list;
}

// Takes its strings by value, because a coroutine goes on after the caller's string views may have
// ended.
Promise<std::string> addP(Catalog& catalog, std::string albumId, std::string assetId,
                          std::string body) {
  Value space;
  if (!albumId.empty()) {
    space = co_await ZuCatSharing::albumSpaceIdP(catalog, albumId);
    // Ends before anything is written, so a failed call leaves no comment behind.
    if (!space.isText()) co_return Outcome::error("Album is not shared");
  }
  const Value user = co_await catalog.zuUser().userInfoP();
  // The comment gets its own copy of the author's names. The id comes from the catalog instead, so
  // it doesn't depend on the profile.
  const Table profile = user.tableOrEmpty();
  Table comment;
  CommentFields::body.set(comment, body);
  CommentFields::localCreated.set(comment, LkDate::timeInIso8601Format());
  CommentFields::localSpace.set(comment, space);
  CommentFields::localAsset.set(comment, Uuid(assetId));
  CommentFields::localAuthor.set(comment, {{"_id", catalog.zuUserId()},
                                           {"first_name", UserFields::firstName.in(profile)},
                                           {"last_name", UserFields::lastName.in(profile)},
                                           {"full_name", UserFields::fullName.in(profile)}});
  const std::string id = LkIdGenerator::uuidInLowercaseHex();
  // Waits for the edit, so the caller learns the id only once that has succeeded.
  co_await editP(catalog, Document::kComment, id, comment);
  co_return id;
}

}  // namespace

// Expects the comment's id in column 0 and six adjacent columns from `bodyColumn` on, in the order
// of kCommentFields. With a `bodyColumn` of 1, the body is in column 1 and the author's id in
// column 6.
Table ZuCatComments::formatComment(const Row& row, size_t bodyColumn) {
  return {{"id", row.value(0)},
          {"body", row.value(bodyColumn)},
          {"created", row.value(bodyColumn + 1)},
          {"author", Table{{"firstName", row.value(bodyColumn + 2)},
                           {"lastName", row.value(bodyColumn + 3)},
                           {"fullName", row.value(bodyColumn + 4)},
                           {"id", row.value(bodyColumn + 5)}}}};
}

Running<std::string> ZuCatComments::addCommentP(Catalog& catalog, std::string_view albumId,
                                                std::string_view assetId, std::string_view body) {
  // Checked outside the coroutine, so the error is raised by the call itself and not through the
  // promise.
  if (body.empty())
    throw Error("ZuCatalogService:addCommentP: The comment body must be a non-empty string");
  log().debug("Adding new comment for album %s asset %s with body : %s", albumId, assetId, body);
  return addP(catalog, std::string(albumId), std::string(assetId), std::string(body));
}

Running<void> ZuCatComments::deleteCommentP(Catalog& catalog, std::string_view commentId) {
  log().debug("Deleting comment %s", commentId);
  // Deleting is an edit too: it marks the document and records who did it.
  Table deletion{{"_deleted", true}};
  CommentFields::deletedBy.set(deletion, catalog.zuUserId());
  return editP(catalog, Document::kComment, commentId, deletion);
}

// DISTINCT is needed because the joins can repeat a comment: two album_asset documents for one
// photo and album give two rows, but count as 1. The `case` is NULL for comments by others, which
// count() skips.
constexpr const char* kCounts = R"(
    SELECT count( DISTINCT comment.docId ),
      count( DISTINCT case when comment.author_id == ? then comment.docId end ))";

Behavior<std::optional<int64_t>, std::optional<int64_t>> ZuCatComments::getNumCommentsOnAssetB(
    Catalog& catalog, std::string_view assetId, const Sources& sources) {
  // The user's id comes first because its placeholder is in kCounts, ahead of the one for the
  // photo in kJoined. The values from conditionFor follow.
  Values arguments{catalog.zuUserId(), assetId};
  const std::string condition = conditionFor(sources, arguments);
  Behavior<Rows> rows =
      catalog.indexStore().queryB(std::string(kCounts) + kJoined + condition, arguments);
  return mapRowsB<std::optional<int64_t>, std::optional<int64_t>>(
      rows, [](const std::optional<Rows>& rows) -> Values {
        if (!rows) return {Value()};
        // Without GROUP BY the counts give one row even if no comment matches, so row 0 exists.
        return {(*rows)[0].value(0), (*rows)[0].value(1)};
      });
}

// The first matching case wins. If the photo has left the album, album_asset.docId is NULL and the
// comment becomes 'archived', as does one without a spaceId, since NULL == 0 isn't true in SQL.
constexpr const char* kWithSources = R"(
    SELECT comment.docId,
      case
        when space_album.docId IS NOT NULL AND album_asset.docId IS NOT NULL then 'space'
        when comment.spaceId == 0 then 'catalog'
        else 'archived'
      end,
      space_album.albumId, albums.name, albums.updateTimeStamp, )";
// The inner joins leave only albums that have both a space and the photo. DISTINCT drops
// repetitions from several memberships.
constexpr const char* kSharedAlbums = R"(
    SELECT DISTINCT albums.id, albums.name, albums.updateTimeStamp FROM albums
    INNER JOIN album_asset ON album_asset.albumId == albums.id
    INNER JOIN space_album ON space_album.albumId == albums.id
    WHERE album_asset.assetId == ?)";

Behavior<std::optional<Table>> ZuCatComments::getCommentsOnAssetB(Catalog& catalog,
                                                                  std::string_view assetId,
                                                                  const Sources& sources) {
  Values arguments{assetId};
  const std::string condition = conditionFor(sources, arguments);
  // GROUP BY leaves one row per comment despite the joins, and groupsOf depends on the sorting by
  // spaceId.
  return closingCallB<std::optional<Table>>(
      &groupsOf, {catalog.indexStore().queryB(
                      std::string(kWithSources) + kCommentFields + kJoined + condition +
                          " GROUP BY comment.docId ORDER BY comment.spaceId, comment.created",
                      arguments),
                  catalog.indexStore().queryB(kSharedAlbums, {assetId})});
}

// Selects the album's spaces with IN, so no join can repeat a comment. It doesn't ask whether the
// album still has the photo.
constexpr const char* kInAlbum = R"(
    FROM comment
    WHERE assetId == ? AND spaceId IN ( SELECT spaceId FROM space_album WHERE albumId == ? )
    ORDER BY created)";

Behavior<Table> ZuCatComments::getCommentsOnAlbumAssetB(Catalog& catalog, std::string_view albumId,
                                                        std::string_view assetId) {
  Behavior<Rows> rows = catalog.indexStore().queryB(
      "SELECT docId, " + std::string(kCommentFields) + kInAlbum, {assetId, albumId});
  // Gives an empty list before the first answer as well, so callers can't tell that state from a
  // photo without comments.
  return mapRowsB<Table>(rows, [](const std::optional<Rows>& rows) {
    Table comments;
    for (Row row : rows.value_or(Rows())) comments.append(formatComment(row, 1));
    return comments;
  });
}

}  // namespace talvo
