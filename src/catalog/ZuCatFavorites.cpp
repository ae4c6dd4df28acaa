#include "catalog/ZuCatFavorites.h"

#include "catalog/CatalogDocuments.h"
#include "core/HxArguments.h"
#include "core/HxArguments_uuid.h"
#include "documents/AssetFields.h"
#include "reactive/ChangeQueue.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkUndoManager.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("ZuCatalogService :: favorites"); }

struct FlagStatus final : ModuleState {
  FlagStatus() {
    HxArguments::registerChecker("flagStatusArg",
                                 Table{{"pick", true}, {"reject", true}, {"unflagged", true}});
  }
};

Running<void> changeP(Catalog& catalog, std::string_view photoId, const char* field,
                      const Value& mine) {
  return CatalogDocuments::editP(catalog, Document::kAsset, photoId,
                                 {{field, Table{{catalog.zuUserId(), mine}}}});
}
Running<void> changeFavoriteP(Catalog& catalog, std::string_view photoId, const Value& since) {
  return changeP(catalog, photoId, "favorites",
                 since.isAbsent() ? Value(Table{{"_delete", true}}) : since);
}

Behavior<Value, bool> mineB(Catalog& catalog, std::string_view photoId, const std::string& path) {
  return catalog.docStore().fieldValueB(Document::kAsset, photoId, path);
}
bool isFavorite(const Value& since) { return since.isText() || since == true; }

Table usersIn(const Value& favorites) {
  Table users;
  if (favorites.isTable())
    for (auto [user, since] : favorites.table())
      if (since.isTrue() && user != "_delete" && user != "_replace") users.append(user);
  return users;
}

/// Toggles run one after another, because users tap again before the screen shows the result of the
/// first tap.
struct State {
  ChangeQueue toggles;
};

Promise<void> toggleP(Catalog& catalog, Uuid photoId) {
  const Table photo =
      co_await CatalogDocuments::documentP(catalog, Document::kAsset, photoId.text());
  const Value since = photo["favorites"].tableOrEmpty()[catalog.zuUserId()];
  const Value before = isFavorite(since) ? since : Value();
  const Value after = before.isAbsent() ? Value(LkDate::timeInIso8601Format()) : Value();
  co_await changeFavoriteP(catalog, photoId, after);

  // Held weakly, since the undo manager keeps this after the library has closed.
  auto change = [catalog = Weak(&catalog), photoId](const Value& since) {
    if (Ref<Catalog> open = catalog.lock(); open && !open->hasBeenOrWillBeClosed())
      changeFavoriteP(*open, photoId, since);
  };
  LkUndoManager::beginTransaction(
      HxZString::fromZString("$$$/Commands/ToggleMyFavorite=Toggle Favorite"));
  LkUndoManager::addUndoRedoFunctions([=] { change(before); }, [=] { change(after); });
  LkUndoManager::commit();
}

}  // namespace

Behavior<Table> ZuCatFavorites::favoritedByB(Catalog& catalog, std::string_view photoId) {
  return mineB(catalog, photoId, "favorites")->mapB(&usersIn);
}

Behavior<int64_t> ZuCatFavorites::countFavoritesB(Catalog& catalog, std::string_view photoId) {
  return favoritedByB(catalog, photoId)->mapB([](Table users) {
    return static_cast<int64_t>(users.length());
  });
}

Behavior<bool> ZuCatFavorites::isMyFavoriteB(Catalog& catalog, std::string_view photoId) {
  return mineB(catalog, photoId, "favorites/" + catalog.zuUserId())->mapB(&isFavorite);
}

Running<void> ZuCatFavorites::toggleMyFavorite(Catalog& catalog, std::string_view photoId) {
  log().debug("toggleMyFavorite for photo %s called by %s", photoId, ":traceback:");
  return catalog.state<State>().toggles.addP(
      [catalog = Ref(&catalog), id = Uuid(photoId)] { return toggleP(*catalog, id); });
}

Running<void> ZuCatFavorites::setMyFavoriteP(Catalog& catalog, std::string_view photoId,
                                             bool isOne) {
  log().debug("setMyFavoriteP for photo %s called by %s", photoId, ":traceback:");
  return changeFavoriteP(catalog, photoId, isOne ? Value(true) : Value());
}

Behavior<std::string> ZuCatFavorites::myFlagStatusB(Catalog& catalog, std::string_view photoId) {
  return mineB(catalog, photoId, "reviews/" + catalog.zuUserId() + "/flag")->mapB([](Value flag) {
    return flag.isText() ? std::string(flag.text()) : "unflagged";
  });
}

Running<void> ZuCatFavorites::setMyFlagP(Catalog& catalog, std::string_view photoId,
                                         std::string_view flag) {
  Universe::current().state<FlagStatus>();
  HxArguments::check(Values{photoId, flag}, {"+string", "flagStatusArg"});
  // "atomic": changes by two devices are never mixed.
  return changeP(catalog, photoId, "reviews",
                 Table{{"_merge", "atomic"},
                       {"flag", flag},
                       {"date", LkDate::timeInIso8601FormatNearestSecond()}});
}

}  // namespace talvo
