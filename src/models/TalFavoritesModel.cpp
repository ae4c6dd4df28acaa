/*
 * Stores and applies the choice between everybody's favourites and only the user's own. setFilter
 * writes an album id to a preference of the library, and curFilterB reads it back for the
 * catalog's user. The host's model derives its flag from the same behaviour, so a new choice
 * reaches the host through the preference, not through the event's result.
 */
#include "models/TalFavoritesModel.h"

#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatUsers.h"
#include "models/TalOneUpViewModel.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

constexpr const char* kAll = "favorites";

Behavior<bool> hasMultipleUsersB(Catalog& catalog) {
  // A value that isn't a table counts as an empty list, so the answer is false until there are two
  // users or more.
  return ZuCatUsers::catalogUsersB(catalog)->closingMapB(
      [](const Value& users) { return users.tableOrEmpty().length() > 1; });
}

}  // namespace

std::string TalFavoritesModel::favoritesViewPrefKey(const Catalog* catalog) {
  return "TalFavoritesViewFilter" + (catalog ? catalog->getCatalogId() : "");
}

Behavior<std::optional<std::string>> TalFavoritesModel::curFilterB(Catalog& catalog) {
  // The stored choice may have the id of another user of this device, who chose "only my own". For
  // this user, it means this user's own favourites.
  return LkPrefs::prefB(favoritesViewPrefKey(&catalog))
      ->closingMapB([own = kAll + catalog.zuUserId()](const Value& filter) {
        // For the user "7", a stored "favorites9" becomes "favorites7", while "favorites" and an
        // absent choice pass through unchanged.
        return filter.isText() && filter != kAll ? Value(own) : filter;
      });
}

void TalFavoritesModel::setFilter(Catalog& catalog, bool isOnlyMine) {
  LkPrefs::set(favoritesViewPrefKey(&catalog),
               kAll + (isOnlyMine ? catalog.zuUserId() : std::string()));
}

Ref<HxModel> TalFavoritesModel::makeFavoritesModel(const Ref<Catalog>& catalog) {
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"myFavoritesOnly", curFilterB(*catalog)->closingMapB([](const Value& filter) {
               // An absent choice counts as everybody's, so the flag is false before the user has
               // chosen.
               return filter.isText() && filter != kAll;
             })},
            {"hasMultipleUsers", hasMultipleUsersB(*catalog)},
            {"libraryHasFavorites",
             ZuCatCollections::globalGridCollectionInfoB(*catalog, {.albumId = kAll})
                 ->closingMapB([](const Table& info) {
                   // Without a numeric assetCount the answer is false, the same as for a count of
                   // 0.
                   return info["assetCount"].isNumber() && info["assetCount"].number() > 0;
                 })}}));
  model->onEvent("setFavoritesFilter(onlyMine)", "shows only your own favourites, or everybody's",
                 [catalog](bool isOnlyMine) { setFilter(*catalog, isOnlyMine); });
  model->onOpen(
      "oneUpCellViewModel(assetId)", "how many favourites and comments one of the photos has",
      [catalog](std::string assetId) {
        const Behavior<bool> isAlone =
            hasMultipleUsersB(*catalog)->closingMapB([](bool hasOthers) { return !hasOthers; });
        return TalOneUpViewModel::makeOneUpViewModel(catalog, assetId, isAlone, {});
      });
  return model;
}

}  // namespace talvo
