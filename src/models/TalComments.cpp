#include "models/TalComments.h"

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "media/HxZuRenditionServer.h"
#include "models/TalRelativeDates.h"
#include "runtime/HxZString.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Those of a shared album stay in it; everywhere else all are shown.
ZuCatComments::Sources sourcesFor(const std::optional<std::string>& albumId) {
  if (albumId && !albumId->starts_with("favorites")) return {*albumId};
  return {"all"};
}

std::string titleOf(const Table& group) {
  if (group["albumName"].isText())
    return fromZString("$$$/CaptionAndComments/CommentsFromAlbumHeader/Title=Comments from ^[^1^]",
                       group["albumName"]);
  if (group["source"] == "catalog")
    return fromZString("$$$/CaptionAndComments/LibraryCommentsHeader/Title=Comments from Library");
  if (group["source"] == "archived")
    return fromZString("$$$/CaptionAndComments/ArchivedCommentsHeader/Title=Archived Comments");
  return "Unknown";
}

Value sectionsOf(const Value& groups, const Value& ownerId, const std::string& userId) {
  if (!groups.isTable()) return {};
  Table sections;
  for (const Value& entry : groups.table().items()) {
    const Table group = entry.table();
    if (!group["comments"].isTable() || group["comments"].table().empty()) continue;
    Table comments;
    for (const Value& each : group["comments"].table().items()) {
      const Table comment = each.table();
      const Table author = comment["author"].isTable() ? comment["author"].table() : Table();
      comments.append(
          Table{{"id", comment["id"]},
                {"body", comment["body"]},
                {"displayDate", TalRelativeDates::shortDate(comment["created"].toText())},
                {"authorTitle", author["fullName"]},
                {"canDelete", author["id"] == userId || ownerId == userId}});
    }
    sections.append(Table{{"title", titleOf(group)}, {"comments", comments}});
  }
  return sections;
}

Value namesOf(const Value& ids, const Value& users, const std::string& userId) {
  if (!ids.isTable() || ids.table().empty() || !users.isTable()) return {};
  Table names;
  auto nameOf = [&](const Value& id) -> Value {
    for (const Value& user : users.table().items())
      if (user.table()["_id"] == id && user.table()["full_name"].isText())
        return user.table()["full_name"];
    return fromZString("$$$/Comments/FavoritingUser/Unknown=Unknown");
  };
  for (const Value& id : ids.table().items())
    if (id == userId) names.append(fromZString("$$$/Comments/FavoritingUser/You=You"));
  for (const Value& id : ids.table().items())
    if (id != userId) names.append(nameOf(id));
  return names;
}

PendingError commentError() {
  return {.title = fromZString("$$$/Comments/Error/Title=Comments Error"),
          .message = fromZString("$$$/Comments/Error/Message=Your comment could not be saved. "
                                 "Please try again.")};
}

}  // namespace

Behavior<Value, Value> TalComments::numberOfCommentsB(const Ref<Catalog>& catalog,
                                                      const std::optional<std::string>& albumId,
                                                      const std::string& assetId) {
  return ZuCatComments::getNumCommentsOnAssetB(*catalog, assetId, sourcesFor(albumId));
}

AnyBehavior TalComments::displayFavoriteCountB(const Ref<Catalog>& catalog,
                                               const std::string& assetId) {
  return LkReactive::tableB(Table{{"isMine", ZuCatFavorites::isMyFavoriteB(*catalog, assetId)},
                                  {"count", ZuCatFavorites::countFavoritesB(*catalog, assetId)}})
      ->closingMapB([](const Table& now) -> Value {
        const double own = now["isMine"].isTrue() ? 1 : 0;
        const Value& count = now["count"];
        return count.isNumber() && count.number() > own ? Value(count.toText()) : Value();
      });
}

Ref<HxModel> TalComments::makeModel(const Ref<Catalog>& catalog, const std::string& assetId,
                                    const std::optional<std::string>& albumId) {
  const std::string userId = catalog->zuUserId();
  auto comments = LkReactive::tableB(Table{{"groups", ZuCatComments::getCommentsOnAssetB(
                                                          *catalog, assetId, sourcesFor(albumId))},
                                           {"ownerId", ZuCatUsers::catalogOwnerIdB(*catalog)}})
                      ->closingMapB([userId](const Table& now) {
                        return sectionsOf(now["groups"], now["ownerId"], userId);
                      });
  auto names = LkReactive::tableB(Table{{"ids", ZuCatFavorites::favoritedByB(*catalog, assetId)},
                                        {"users", ZuCatUsers::catalogUsersB(*catalog)}})
                   ->closingMapB([userId](const Table& now) {
                     return namesOf(now["ids"], now["users"], userId);
                   });
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"comments", comments},
            {"favoriteUserNames", names},
            {"preview", HxZuRenditionServer::of(*catalog).previewB(assetId)},
            {"isMyFavorite", ZuCatFavorites::isMyFavoriteB(*catalog, assetId)},
            {"favoriteCount", ZuCatFavorites::countFavoritesB(*catalog, assetId)},
            {"displayFavoriteCount", displayFavoriteCountB(catalog, assetId)},
            {"canAddComments",
             albumId ? Value(ZuCatSharing::isAlbumSharedB(*catalog, *albumId)) : Value(true)}}));
  model->onEvent("addComment(text, albumId)", "says something of the photo",
                 [=](std::string_view text, std::optional<std::string> into) {
                   return ZuCatComments::addCommentP(*catalog, into ? *into : albumId.value_or(""),
                                                     assetId, text)
                       ->observeP(TalErrors::postOnError(commentError()));
                 });
  model->onEvent("deleteComment(commentId)", "takes a comment back",
                 [=](std::string_view commentId) {
                   return ZuCatComments::deleteCommentP(*catalog, commentId)
                       ->observeP(TalErrors::postOnError(commentError()));
                 });
  model->onEvent("toggleFavorite", "likes the photo, or no longer",
                 [=] { ZuCatFavorites::toggleMyFavorite(*catalog, assetId); });
  return model;
}

}  // namespace talvo
