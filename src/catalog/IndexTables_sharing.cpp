/*
 * Makes the rows for albums, spaces, comments and the activity of users from several types of
 * documents. Most `map` functions accept a single type and skip a document that lacks an id its
 * row can't do without. Two of them differ: mapAlbumAsset() fills one table from album memberships
 * and from assets, and mapComment() also emits a row for some deleted comments. Arguments of
 * `emit` belong to the columns in ofSharing() by position, with Value() holding the place of an
 * absent one.
 */
#include "catalog/IndexTables.h"
#include "documents/AlbumFields.h"
#include "documents/CommentFields.h"
#include "documents/SpaceFields.h"
#include "transfers/HxZuSyncConstants.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using IndexTables::isLive;
using Text = std::string_view;

// Longer user ids in `addedBy` are cut to their last 32 characters, so one of 37 loses its first
// 5.
constexpr size_t kIdLength = 32;

void mapAlbums(const Table& album, Emit& emit) {
  if (!isLive(album, Document::kAlbum)) return;
  // An album without a name gets no row. The lower-case copy is what the index albums_name sorts
  // by.
  if (auto name = AlbumFields::name.in(album))
    emit(Document::idOf(album), name, LkStringUtils::lower(*name), Document::updated.in(album),
         AlbumFields::localUpdateTime.in(album));
}

// Favorites are stored as if they were albums, so that one query on albumId serves both. If u1 and
// u2 have favorited asset A, its rows have the album ids "favorites", "favoritesu1" and
// "favoritesu2". These rows have no user and no update time.
void mapAlbumAsset(const Table& document, Emit& emit) {
  if (isLive(document, Document::kAlbumAsset)) {
    auto album = AlbumAssetFields::album.in(document);
    auto asset = AlbumAssetFields::asset.in(document);
    auto user = AlbumAssetFields::addedBy.in(document);
    if (user && user->size() > kIdLength) user->remove_prefix(user->size() - kIdLength);
    // The user may be absent, but a membership without its album or its asset is left out.
    if (album && asset) emit(asset, user, album, Document::updated.in(document));
  } else if (isLive(document, Document::kAsset)) {
    auto favorites = AssetFields::favorites.in(document);
    if (!favorites || favorites->empty()) return;
    const std::string all = "favorites";
    emit(Document::idOf(document), Value(), all);
    for (auto [user, since] : *favorites)
      if (user != "_replace") emit(Document::idOf(document), Value(), all + user.toText());
  }
}

/// Returns the `map` function of a table that lists which photos or albums belong to a space.
auto mapOfSpace(Text type, const Field<Text>& member) {
  // The function that is returned keeps a reference to `member`, so the field has to outlive the
  // table's definition. Fields with static lifetime do; a temporary wouldn't.
  return [type, &member](const Table& document, Emit& emit) {
    if (!isLive(document, type)) return;
    auto space = SpaceFields::space.in(document);
    auto id = member.in(document);
    if (space && id) emit(space, id, Document::updated.in(document));
  };
}

void mapSpaceUser(const Table& document, Emit& emit) {
  if (!isLive(document, Document::kSpaceUser)) return;
  auto space = SpaceFields::space.in(document);
  auto email = SpaceFields::userEmail.in(document);
  // The email is required and the user's id isn't, so a row may have an absent userId.
  if (space && email) emit(space, SpaceFields::user.in(document), email);
}

void mapComment(const Table& comment, Emit& emit) {
  using namespace CommentFields;
  // This tests the type alone, not isLive(), because deleted comments need the branch below.
  if (Document::typeOf(comment) != Document::kComment) return;
  if (Document::isDeleted(comment)) {
    // The sync needs to know who deleted the comment. Without a photo's id, no other query finds
    // this row.
    const auto user = deletedBy.in(comment);
    // Once the deletion is uploaded, the row goes away. A missing status counts as not uploaded.
    // The id of the user lands in author_id, the last of the eight columns.
    if (user && Document::metadataUploadStatus.in(comment) != "uploaded")
      emit(Value(), Value(), Value(), Value(), Value(), Value(), Value(), *user);
    return;
  }
  // Prefers the field that is passed first and falls back to the local one, so a comment with only
  // local fields can already be listed.
  auto either = [&](const auto& field, const auto& local) {
    auto value = field.in(comment);
    return value ? value : local.in(comment);
  };
  auto commented = either(asset, localAsset);
  auto created = either(Document::created, localCreated);
  if (!commented || !created) return;
  // Without an author the table is empty, and the four author columns stay absent; the comment is
  // still listed.
  const Table by = either(author, localAuthor).value_or(Table());
  emit(commented, either(space, localSpace).value_or(HxZuSyncConstants::kGlobalSpace),
       body.in(comment), created, by["first_name"], by["last_name"], by["full_name"], by["_id"]);
}

void mapFavoriteActivity(const Table& asset, Emit& emit) {
  constexpr Field<Text> kUpdatedOnService{"_serverProvidedMetadata", "updated"};
  if (Document::isDeleted(asset) || !IndexTables::hasThumbnail(asset)) return;
  auto favorites = AssetFields::favorites.in(asset);
  if (!favorites) return;
  // The time was set by the clock of that user's device, which may be years ahead. An activity in
  // the future would hide that there is anything newer, so it can't be later than the asset's last
  // change on the service.
  const Text latest = kUpdatedOnService.in(asset).value_or("9999");
  // Entries whose value isn't a text have no time and are skipped. The times are compared as
  // texts: a favorite of "2031-01-01" on an asset last updated at "2024-05-01" is listed under
  // "2024-05-01". Without an update time, "9999" sorts after years such as 2031 and leaves the
  // user's time as it is.
  for (auto [user, since] : *favorites)
    if (since.isText())
      emit(user, std::min(since.text(), latest), AssetFields::importedBy.in(asset));
}

// Copies of other assets don't count as new. An asset without an importer or without its creation
// time on the service gets no row either.
void mapNewAssetActivity(const Table& asset, Emit& emit) {
  using namespace AssetFields;
  if (Document::isDeleted(asset) || !IndexTables::hasThumbnail(asset) || copiedFrom.in(asset))
    return;
  auto importer = importedBy.in(asset);
  auto created = Document::createdOnService.in(asset);
  if (importer && created) emit(importer, created);
}

}  // namespace

// The three activity indexes on comments, favorites and new assets begin with the time in
// descending order, as does the one on album_asset, so the newest entries can be read first
// without sorting.
IndexTables::Definition IndexTables::ofSharing() {
  return {
      .tables = {{.sql = "CREATE TABLE albums( id, name, nameLC, updateTimeStamp, localTimeStamp )",
                  .map = &mapAlbums},
                 {.sql = "CREATE TABLE album_asset( assetId, userId, albumId, updateTimeStamp )",
                  .map = &mapAlbumAsset},
                 {.tableName = "space_asset",  // declared as in earlier releases
                  .fields = {"spaceId", "assetId", "updateTimeStamp"},
                  .map = mapOfSpace(Document::kSpaceAsset, SpaceFields::asset)},
                 {.sql = "CREATE TABLE space_album( spaceId, albumId, updateTimeStamp )",
                  .map = mapOfSpace(Document::kSpaceAlbum, SpaceFields::album)},
                 {.sql = "CREATE TABLE space_user( spaceId, userId, userEmail )",
                  .map = &mapSpaceUser},
                 {.sql =
                      "CREATE TABLE comment( assetId, spaceId, body, created, author_first_name, "
                      "author_last_name, author_full_name, author_id )",
                  .map = &mapComment},
                 {.sql = "CREATE TABLE favorite_activity( userId, activityDate, importedBy )",
                  .mapVersion = "2",
                  .map = &mapFavoriteActivity},
                 {.sql = "CREATE TABLE new_asset_activity( userId, activityDate )",
                  .map = &mapNewAssetActivity}},
      .indexes = {
          "CREATE INDEX albums_name ON albums( nameLC )",
          "CREATE INDEX album_asset_index ON album_asset( albumId, assetId )",
          "CREATE INDEX album_asset_asset ON album_asset( assetId )",
          "CREATE INDEX album_asset_activity_date_userId ON album_asset( updateTimeStamp DESC, "
          "userId )",
          "CREATE INDEX space_album_index ON space_album( spaceId, albumId )",
          "CREATE INDEX space_user_index ON space_user( spaceId, userId, userEmail )",
          "CREATE INDEX comment_asset_space ON comment( assetId, spaceId )",
          "CREATE INDEX new_comment_activity_date_userId ON comment( created DESC, author_id )",
          "CREATE INDEX favorite_activity_date_userId ON favorite_activity( activityDate DESC, "
          "userId )",
          "CREATE INDEX new_asset_activity_date_userId ON new_asset_activity( activityDate DESC, "
          "userId )"}};
}

}  // namespace talvo
