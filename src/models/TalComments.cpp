#include "models/TalComments.h"

#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatFavorites.h"
#include "catalog/ZuCatSharing.h"
#include "catalog/ZuCatUsers.h"
#include "media/HxZuRenditionServer.h"
#include "models/Combine.h"
#include "models/PhotoChanges.h"
#include "models/TalRelativeDates.h"
#include "runtime/HxZString.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Returns which comments to show. A shared album only shows its own comments; everywhere else, all
/// are shown.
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

struct Comments {
  Value groups, ownerId, userId;
};
Value sectionsOf(const Comments& now) {
  if (!now.groups.isTable()) return {};
  Table sections;
  for (const Value& entry : now.groups.table().items()) {
    const Table group = entry.table();
    Table comments;
    for (const Value& each : group["comments"].tableOrEmpty().items()) {
      const Table comment = each.table();
      const Table author = comment["author"].tableOrEmpty();
      comments.append(
          Table{{"id", comment["id"]},
                {"body", comment["body"]},
                {"displayDate", TalRelativeDates::shortDate(comment["created"].toText())},
                {"authorTitle", author["fullName"]},
                {"canDelete", author["id"] == now.userId || now.ownerId == now.userId}});
    }
    if (!comments.empty())
      sections.append(Table{{"title", titleOf(group)}, {"comments", comments}});
  }
  return sections;
}

struct Favorites {
  Value ids, users, userId;
};
/// Returns the names of the users who like the photo. The user of this device comes first.
Value namesOf(const Favorites& now) {
  const Table ids = now.ids.tableOrEmpty();
  if (ids.empty() || !now.users.isTable()) return {};
  Table names;
  auto nameOf = [&](const Value& id) -> Value {
    for (const Value& user : now.users.table().items())
      if (user.table()["_id"] == id && user.table()["full_name"].isText())
        return user.table()["full_name"];
    return fromZString("$$$/Comments/FavoritingUser/Unknown=Unknown");
  };
  for (const Value& id : ids.items())
    if (id == now.userId) names.append(fromZString("$$$/Comments/FavoritingUser/You=You"));
  for (const Value& id : ids.items())
    if (id != now.userId) names.append(nameOf(id));
  return names;
}

}  // namespace

Behavior<std::optional<int64_t>, std::optional<int64_t>> TalComments::numberOfCommentsB(
    Catalog& catalog, const std::optional<std::string>& albumId, const std::string& assetId) {
  return ZuCatComments::getNumCommentsOnAssetB(catalog, assetId, sourcesFor(albumId));
}

Behavior<bool> TalComments::hasMyCommentB(Catalog& catalog,
                                          const std::optional<std::string>& albumId,
                                          const std::string& assetId) {
  return numberOfCommentsB(catalog, albumId, assetId)
      ->closingMapB(
          [](const Value&, const Value& own) { return own.isNumber() && own.number() > 0; });
}

Behavior<std::optional<std::string>> TalComments::displayFavoriteCountB(
    Catalog& catalog, const std::string& assetId) {
  struct Source {
    bool isMine;
    Value count;
  };
  return combineB(
      [](const Source& now) {
        const double own = now.isMine ? 1 : 0;
        const bool isShown = now.count.isNumber() && now.count.number() > own;
        return isShown ? Value(now.count.toText()) : Value();
      },
      {{&Source::isMine, ZuCatFavorites::isMyFavoriteB(catalog, assetId)},
       {&Source::count, ZuCatFavorites::countFavoritesB(catalog, assetId)}});
}

Ref<HxModel> TalComments::makeModel(const Ref<Catalog>& catalog, const std::string& assetId,
                                    const std::optional<std::string>& albumId) {
  const std::string userId = catalog->zuUserId();
  auto comments = combineB(
      &sectionsOf, {{&Comments::groups,
                     ZuCatComments::getCommentsOnAssetB(*catalog, assetId, sourcesFor(albumId))},
                    {&Comments::ownerId, ZuCatUsers::catalogOwnerIdB(*catalog)},
                    {&Comments::userId, userId}});
  auto names =
      combineB(&namesOf, {{&Favorites::ids, ZuCatFavorites::favoritedByB(*catalog, assetId)},
                          {&Favorites::users, ZuCatUsers::catalogUsersB(*catalog)},
                          {&Favorites::userId, userId}});
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"comments", comments},
            {"favoriteUserNames", names},
            {"preview", HxZuRenditionServer::of(*catalog).previewB(assetId)},
            {"isMyFavorite", ZuCatFavorites::isMyFavoriteB(*catalog, assetId)},
            {"favoriteCount", ZuCatFavorites::countFavoritesB(*catalog, assetId)},
            {"displayFavoriteCount", displayFavoriteCountB(*catalog, assetId)},
            {"canAddComments",
             albumId ? Value(ZuCatSharing::isAlbumSharedB(*catalog, *albumId)) : Value(true)}}));
  model->onEvent("addComment(text, albumId)", "adds a comment to the photo",
                 [=](std::string_view text, std::optional<std::string> into) {
                   return ZuCatComments::addCommentP(*catalog, into ? *into : albumId.value_or(""),
                                                     assetId, text)
                       ->observeP(PhotoChanges::reportIfLost(catalog, assetId));
                 });
  model->onEvent("deleteComment(commentId)", "deletes a comment", [=](std::string_view commentId) {
    return ZuCatComments::deleteCommentP(*catalog, commentId)
        ->observeP(&PhotoChanges::reportIfUnsaved);
  });
  PhotoChanges::addToggleFavoriteEvent(*model, catalog, assetId);
  return model;
}

}  // namespace talvo
