/*
 * Keeps each user's favourite mark and flag in the photo's document under the user's id, and turns
 * them into behaviors. Writes go through changeP, which edits the current user's entry, and reads
 * through mineB, which follows one path in the document. A mark is stored as a time or as true, so
 * the readers accept both. Toggling also adds an undo step that restores the earlier value.
 */
#include "catalog/ZuCatFavorites.h"

#include "catalog/CatalogDocuments.h"
#include "core/HxArguments.h"
#include "documents/Document.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkUndoManager.h"

namespace talvo {

namespace {

Log& log() { return LkLogging::log("ZuCatalogService :: favorites"); }

// The constructor registers the checker that setMyFlagP refers to by name.
struct FlagStatus final : ModuleState {
  FlagStatus() {
    HxArguments::registerChecker("flagStatusArg",
                                 Table{{"pick", true}, {"reject", true}, {"unflagged", true}});
  }
};

// With the field "favorites" and the user "u1", the edit is {"favorites": {"u1": value}}, so it
// names no other user's entry.
Running<void> changeP(Catalog& catalog, std::string_view photoId, const char* field,
                      const Value& mine) {
  return CatalogDocuments::editP(catalog, Document::kAsset, photoId,
                                 {{field, Table{{catalog.zuUserId(), mine}}}});
}
// An absent value means that the mark has to go, which the edit must say with a "_delete" table.
Running<void> changeFavoriteP(Catalog& catalog, std::string_view photoId, const Value& since) {
  return changeP(catalog, photoId, "favorites",
                 since.isAbsent() ? Value(Table{{"_delete", true}}) : since);
}

Behavior<Value, bool> mineB(Catalog& catalog, std::string_view photoId, const std::string& path) {
  return catalog.docStore().fieldValueB(Document::kAsset, photoId, path);
}
Behavior<Value, bool> myFavoriteB(Catalog& catalog, std::string_view photoId) {
  return mineB(catalog, photoId, "favorites/" + catalog.zuUserId());
}
// The toggle writes a time and setMyFavoriteP writes true. An absent value or false is no
// favourite.
bool isFavorite(const Value& since) { return since.isText() || since == true; }

// The keys "_delete" and "_replace" can stand among the user ids but aren't users. A field that
// isn't a table gives an empty list, and so a count of 0.
Table usersIn(const Value& favorites) {
  Table users;
  if (favorites.isTable())
    for (auto [user, since] : favorites.table())
      if (since.isTrue() && user != "_delete" && user != "_replace") users.append(user);
  return users;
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
  return myFavoriteB(catalog, photoId)->mapB(&isFavorite);
}

Running<void> ZuCatFavorites::toggleMyFavorite(Catalog& catalog, std::string_view photoId) {
  log().debug("toggleMyFavorite for photo %s called by %s", photoId, ":traceback:");
  const Behavior<Value, bool> mine = myFavoriteB(catalog, photoId);
  const Value since = mine->valueNow();
  mine->close();
  // Undo writes this back, so a photo marked at 10:00 gets that time again and not the time of the
  // undo. A value that is no favourite becomes absent, and undo then deletes the entry.
  const Value before = isFavorite(since) ? since : Value();
  const Value after = before.isAbsent() ? Value(LkDate::timeInIso8601Format()) : Value();

  LkUndoManager::beginTransaction(
      HxZString::fromZString("$$$/Commands/ToggleMyFavorite=Toggle Favorite"));
  // Held weakly, since the undo manager keeps this after the library has closed.
  auto change = [catalog = Weak(&catalog), id = std::string(photoId)](const Value& since) {
    if (Ref<Catalog> open = catalog.lock(); open && !open->hasBeenOrWillBeClosed())
      changeFavoriteP(*open, id, since);
  };
  // Both functions are added inside the transaction, so they belong to the step with this title.
  LkUndoManager::addUndoRedoFunctions([=] { change(before); }, [=] { change(after); });
  LkUndoManager::commit();
  // The first change is made here, so that the caller can wait for it. Undo and redo drop the
  // result of theirs.
  return changeFavoriteP(catalog, photoId, after);
}

Running<void> ZuCatFavorites::setMyFavoriteP(Catalog& catalog, std::string_view photoId,
                                             bool isOne) {
  log().debug("setMyFavoriteP for photo %s called by %s", photoId, ":traceback:");
  // Stores true instead of a time, and adds no undo step.
  return changeFavoriteP(catalog, photoId, isOne ? Value(true) : Value());
}

Behavior<std::string> ZuCatFavorites::myFlagStatusB(Catalog& catalog, std::string_view photoId) {
  HxArguments::check(Values{photoId}, {"+string"});
  return mineB(catalog, photoId, "reviews/" + catalog.zuUserId() + "/flag")->mapB([](Value flag) {
    return flag.isText() ? std::string(flag.text()) : "unflagged";
  });
}

Running<void> ZuCatFavorites::setMyFlagP(Catalog& catalog, std::string_view photoId,
                                         std::string_view flag) {
  // This has to come before the check, which needs "flagStatusArg" to be registered.
  Universe::current().state<FlagStatus>();
  HxArguments::check(Values{photoId, flag}, {"+string", "flagStatusArg"});
  // "atomic": changes by two devices are never mixed.
  return changeP(catalog, photoId, "reviews",
                 Table{{"_merge", "atomic"},
                       {"flag", flag},
                       {"date", LkDate::timeInIso8601FormatNearestSecond()}});
}

}  // namespace talvo
