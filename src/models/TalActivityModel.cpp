#include "models/TalActivityModel.h"

#include "catalog/ZuCatActivity.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatSyncStatus.h"
#include "core/HxTimer.h"
#include "core/LkLogging.h"
#include "models/AssetList.h"
#include "models/Combine.h"
#include "models/TalActivityModelStrings.h"
#include "models/TalRelativeDates.h"
#include "util/HxDigest.h"
#include "util/LkPrefs.h"

namespace talvo {

namespace {

/// Whether a sync is running that the feed has started. The badge waits for its end, too.
struct Refreshing {
  Variable<bool> now{false};
};

/// For this number of seconds, an empty feed may still be loading.
constexpr double kLoadingTime = 2;
Behavior<bool> isOldEnoughB() {
  const Variable<bool> isOver(false);
  HxTimer::afterDelayDo(kLoadingTime, [isOver] { isOver.set(true); });
  return isOver;
}

Table rowOf(const Table& item) {
  constexpr size_t kMostThumbnails = 4;
  const Table photos = item["photos"].tableOrEmpty(), comment = item["comment"].tableOrEmpty();
  Table thumbnails;
  for (const Value& photo : photos.items())
    if (thumbnails.length() < kMostThumbnails) thumbnails.append(photo);
  Table row{{"title", TalActivityModelStrings::makeActivityString(item)},
            {"timestamp", TalRelativeDates::longDate(item["date"].toText())},
            {"type", item["type"]},
            {"users", item["users"]},
            {"yourPhotos", item["yourPhotos"]},
            {"album", item["album"]},
            {"id", item["id"]},
            {"comment", comment["body"]},
            {"commentId", comment["id"]},
            {"thumbnailIds", thumbnails},
            {"openInGrid", photos.length() > 1}};
  if (item["type"] == "new comment") {
    const Table users = item["users"].tableOrEmpty();
    row.set("oneUpInCaptionMode", true);
    row.set("captionBody", comment["body"]);
    row.set("captionUserName", users[1].tableOrEmpty()["fullName"]);
  }
  return row;
}

Value rowsOf(const Value& items) {
  if (!items.isTable()) return {};
  Table rows;
  for (const Value& item : items.table().items()) rows.append(rowOf(item.table()));
  return rows;
}

struct Feed {
  Value rows;
  bool isRefreshing, isOldEnough;
};
Table feedOf(const Feed& now) {
  const Table rows = now.rows.tableOrEmpty();
  Value hash;
  if (!rows.empty()) {
    HxDigest digest("MD5");
    for (const Value& row : rows.items())
      digest.update(row.table()["id"].toText() + row.table()["timestamp"].toText());
    hash = digest.digest().hex;
  }
  return {{"refreshing", now.isRefreshing},
          {"activityData", now.rows},
          {"showEmptyState", now.isOldEnough && !now.isRefreshing && rows.empty()},
          {"listHash", hash}};
}

Table itemOf(const Value& items, std::string_view id) {
  for (const Value& item : items.tableOrEmpty().items())
    if (item.table()["id"] == id) return item.table();
  return {};
}

/// Follows the photos of an item. Waits until the feed has the item.
Behavior<std::optional<Table>> photosB(const Ref<Catalog>& catalog, const Behavior<Table>& items,
                                       const std::string& itemId) {
  return items->relayB()
      ->closingMapSwitchB([=](const Value& now) -> Behavior<std::optional<Table>> {
        const Value photos = itemOf(now, itemId)["photos"];
        if (!photos.isTable()) return LkReactive::constantB(Value());
        return AssetList::assetListModelB(
            ZuCatCollections::adHocCollectionInfoB(*catalog, photos.table()));
      })
      ->filterB(
          [](const Value& list) { return list.isTable() && list.table()["listHash"].isText(); },
          {Value()});
}

void refresh(Catalog& catalog) {
  // The sync may go on for hours while photos are uploaded, but the feed shouldn't wait longer than
  // this number of seconds for it.
  constexpr double kLongestRefresh = 10;
  Log& log = LkLogging::log("TalActivityModel");
  log.debug("activity: syncNowP started");
  const Variable<bool> refreshing = catalog.state<Refreshing>().now;
  refreshing.set(true);
  HxTimer::afterDelayDo(kLongestRefresh, [refreshing] { refreshing.set(false); });
  ZuCatSyncStatus::syncNowP(catalog)
      ->observeP([refreshing, &log](const Outcome& outcome) {
        log.debug("activity: syncNowP stopped with status, data %s", outcome.toText());
        refreshing.set(false);
      })
      ->runUntilDone();
}

/// For developers: marks all items of the feed as new, once in each run of the app.
struct Reset final : ModuleState {
  bool isDone = false;
};
void resetBookmarkIfWanted(Catalog& catalog) {
  if (!LkPrefs::get("debug_reset_activity_bookmark").isTrue()) return;
  if (std::exchange(Universe::current().state<Reset>().isDone, true)) return;
  ZuCatActivity::setActivityBookmarkP(catalog, "");
}

/// Returns the number of items after the one with this bookmark. The marked item itself may have
/// become another one, with more photos.
Value badgeOf(std::string_view bookmark, const Table& items) {
  size_t count = 0;
  for (const Value& item : items.items())
    if (item.table()["bookmark"].toText() > bookmark) count++;
  return count == 0 ? Value() : Value(std::to_string(count));
}

}  // namespace

Ref<HxModel> TalActivityModel::makeActivityViewModel(const Ref<Catalog>& catalog) {
  resetBookmarkIfWanted(*catalog);
  refresh(*catalog);
  const Behavior<Table> items = ZuCatActivity::activityB(*catalog);
  // All items that were ever shown, by id. The user may tap an item that is no longer in the feed.
  auto seen = std::make_shared<std::map<std::string, Table, std::less<>>>();
  const Variable<bool> refreshing = catalog->state<Refreshing>().now;
  // The rows don't change during a sync. At its end they say anew how long ago they were.
  struct Source {
    Value items;
    bool isRefreshing;
  };
  auto rows = combineB(
      [seen, shown = Value()](const Source& now) mutable {
        for (const Value& item : now.items.tableOrEmpty().items())
          (*seen)[item.table()["id"].toText()] = item.table();
        if (!now.isRefreshing) shown = rowsOf(now.items);
        return shown;
      },
      {{&Source::items, items->relayB()}, {&Source::isRefreshing, refreshing->relayB()}});
  auto model = make<HxModel>(combineB(&feedOf, {{&Feed::rows, rows},
                                                {&Feed::isRefreshing, refreshing->relayB()},
                                                {&Feed::isOldEnough, isOldEnoughB()}}));
  model->addCloseAction([items] { items->close(); });
  model->onEvent("refresh", "syncs the library now", [catalog] { refresh(*catalog); });
  model->onEvent("markAsViewed(itemId)", "marks this and all older items as seen, on all devices",
                 [=](std::string_view itemId) {
                   auto item = seen->find(itemId);
                   if (item == seen->end() || !item->second["bookmark"].isText())
                     return Running<void>(Outcome::data(true));
                   return ZuCatActivity::setActivityBookmarkP(*catalog,
                                                              item->second["bookmark"].text());
                 });
  model->onOpen("activityCollectionInfo(itemId)", "the photos of an item",
                [=](std::string itemId) { return photosB(catalog, items, itemId); });
  return model;
}

Ref<HxModel> TalActivityModel::makeActivityBadgeModel(const Ref<Catalog>& catalog) {
  struct Source {
    Value bookmark, items;
    bool isRefreshing, isOldEnough;
  };
  return make<HxModel>(combineB(
      [shown = Value()](const Source& now) mutable {
        const bool isSettled = now.isOldEnough && !now.isRefreshing;
        // There is no bookmark, and no badge, until the user has looked at the feed once.
        if (isSettled && now.items.isTable() && now.bookmark.isText())
          shown = badgeOf(now.bookmark.text(), now.items.table());
        return shown;
      },
      {{&Source::bookmark, ZuCatActivity::activityBookmarkB(*catalog)},
       {&Source::items, ZuCatActivity::activityB(*catalog)},
       {&Source::isRefreshing, catalog->state<Refreshing>().now->relayB()},
       {&Source::isOldEnough, isOldEnoughB()}}));
}

}  // namespace talvo
