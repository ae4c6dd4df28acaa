/*
 * Turns rows of the index into a catalog's activity feed. A first query finds a cutoff date, four
 * live queries fetch the rows from that day on, and a `Feed` packs them and sends them to a
 * worker, where `process` builds, sorts and rolls up the events. The names of users are added
 * after the worker has answered, so a changed name needs no new request. The order of the sources
 * is shared by the queries, the request and `process`, and has to stay the same in all of them.
 */
#include "catalog/ZuCatActivity.h"

#include "accounts/ZuUserSettings.h"
#include "catalog/HxActivity.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatComments.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxUnknown.h"
#include "core/ModuleRegistry.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

using Text = std::string_view;

constexpr const char* kWorker = "ZuCatActivityImp";
constexpr double kCalm = 5;

/// The rows of one source (see `kSources`), packed.
using Block = Ref<DataBlob>;
constexpr Ask<Table(Text userId, Block favorites, Block assets, Block albumAssets, Block comments)>
    kProcessActivity{"processActivity"};

/// A query for one type of activity. Its first three columns are the photo, the user and the time.
struct Source {
  const char* user;  // column of the user
  const char* date;
  const char* columns;
  const char* table;
};
// Rows are passed on by position: favorites, assets, album assets, comments. The worker reads
// columns by number too, so inserting a column in the middle of a list also means changing
// `process`.
constexpr Source kSources[] = {
    {"userId", "activityDate", "docId, userId, activityDate, importedBy", "favorite_activity"},
    {"userId", "activityDate", "docId, userId, activityDate", "new_asset_activity"},
    {"userId", "album_asset.updateTimeStamp",
     "assetId, userId, album_asset.updateTimeStamp, albumId, albums.name",
     "album_asset INNER JOIN albums ON albumId == albums.id INNER JOIN coreInfo ON assetId == "
     "coreInfo.docId"},
    {"author_id", "created",
     "assetId, author_id, created, comment.docId, importedBy, body, created, author_first_name, "
     "author_last_name, author_full_name, author_id",
     "comment INNER JOIN coreInfo ON assetId == coreInfo.docId"}};

/// Returns the SQL query for the date from which on the feed shows events: each source has at most
/// `limit` later events. The date is "" if all sources have fewer.
std::string cutoffQuery() {
  // With a limit of 300, each inner query skips 299 dates and yields the 300th latest, or '' if
  // there are fewer. The outer max picks the latest of the four, because that one meets the limit
  // of every source: if two sources yield Monday and Wednesday and the others '', the cutoff is
  // Wednesday.
  std::string sql;
  for (const Source& source : kSources)
    sql += (sql.empty() ? "SELECT max( ifnull( (" : " ), ifnull( (") + std::string(" SELECT ") +
           source.date + " FROM " + source.table + " WHERE " + source.user + " IS NOT NULL AND " +
           source.user + " != ? AND " + source.date + " IS NOT NULL ORDER BY " + source.date +
           " DESC LIMIT 1 OFFSET ? ), ''";
  return sql + " ) )";
}

Behavior<Rows> rowsB(HxIndexStore& index, const std::string& userId, const Source& source,
                     const std::string& fromDay) {
  return index.queryB("SELECT " + std::string(source.columns) + " FROM " + source.table +
                          " WHERE " + source.user + " IS NOT NULL AND " + source.user +
                          " != ? AND " + source.date + " >= ?",
                      {userId, fromDay}, {.calm = kCalm});
}

/// The rows of each source from the cutoff on. Unknown until the index has answered.
AnyBehavior latestRowsB(Catalog& catalog, int limit) {
  // One pair per source, in the order of the "?" marks: the user, then the offset.
  Values arguments;
  for (size_t i = 0; i < std::size(kSources); i++) {
    arguments.push(catalog.zuUserId());
    arguments.push(limit - 1);
  }
  const Ref<HxIndexStore> index(&catalog.indexStore());
  Behavior<Rows> cutoff = index->queryB(cutoffQuery(), arguments, {.calm = kCalm});
  return cutoff->closingMapSwitchB([index, user = catalog.zuUserId()](Value answer) {
    const auto rows = rowsIn(answer);
    if (!rows) return LkReactive::constantB({HxUnknown::value()});
    // The day in UTC, like the times in the index.
    const std::string day((*rows)[0].text(0).substr(0, 10));
    // Starting with the beginning of the day keeps that day whole, which may exceed the limit
    // somewhat. An empty cutoff gives "", and every date is >= "", so nothing is left out.
    Values sources;
    for (const Source& source : kSources) sources.push(rowsB(*index, user, source, day));
    // Closing the tuple closes the four queries, so a new cutoff doesn't leave the old ones
    // running.
    return LkReactive::argTupleB(sources, /*autoClose=*/true);
  });
}

/// Adds the names of the users to the items, from the catalog's list of users.
Table named(const Table& items, const Value& users) {
  if (!users.isTable()) return items;
  std::map<std::string, Table> byId;
  for (const Value& user : users.table().items())
    if (user.isTable() && user.table()["_id"].isText())
      byId.emplace(user.table()["_id"].text(), user.table());
  Table result;
  for (const Value& item : items.items()) {
    Table people;
    for (const Value& person : item.table()["users"].table().items()) {
      // Changes copies, because the items stay in `items_` and are named again when the list of
      // users changes.
      Table named = person.table().copy();
      // A person who isn't in the list keeps the entry that came from the worker.
      if (auto known = byId.find(named["id"].toText()); known != byId.end()) {
        named.set("firstName", known->second["first_name"]);
        named.set("lastName", known->second["last_name"]);
        named.set("fullName", known->second["full_name"]);
      }
      people.append(named);
    }
    Table copy = item.table().copy();
    copy.set("users", people);
    result.append(copy);
  }
  return result;
}

/// The feed of a catalog. Only one request is sent to the worker at a time. If rows change
/// meanwhile, the latest are sent after it.
class Feed final : public Closeable {
 public:
  Feed(Catalog& catalog, int limit)
      : userId_(catalog.zuUserId()), rows_(latestRowsB(catalog, limit)) {
    rows_->onDataB([this](Args rows) { receiveRows(rows); });
    named_ = Behavior<Table>(LkReactive::callB(
        [](Value items, Value users) -> Value {
          return items.isTable() ? Value(named(items.table(), users)) : items;
        },
        {items_, ZuCatUsers::catalogUsersB(catalog)}));
    // The feed closes when nobody shows it any more.
    (*named_).addCloseAction([self = Weak(this)] {
      // The reference is weak because the feed owns `named_`; a strong one would keep both alive
      // in a circle.
      if (self) self.get()->close();
    });
  }
  std::string_view className() const noexcept override { return "ZuCatActivity"; }
  const Behavior<Table>& items() const noexcept { return named_; }

 protected:
  void onClose() override {
    rows_->close();
    named_->close();
    items_->close();
    worker_->close();
  }

 private:
  void receiveRows(Args rows) {
    // Rows that are still waiting are replaced, not queued, so the worker skips intermediate
    // states.
    latest_.clear();
    for (size_t i = 0; i < std::size(kSources); i++) {
      const auto answer = rowsIn(rows[i]);
      // A set is sent complete or not at all, since `send` reads all four blocks.
      if (!answer) return latest_.clear();
      latest_.push(make<DataBlob>(answer->block()));
    }
    // While a request runs, the rows just wait here; its completion sends them.
    if (!request_.get()) send();
  }
  void send() {
    // Empties `latest_`, so that whatever is in it at completion arrived after this request was
    // sent.
    Values rows = std::exchange(latest_, {});
    auto blob = [&](size_t i) { return Ref(rows[i].as<DataBlob>()); };
    worker_->requestP(kProcessActivity(userId_, blob(0), blob(1), blob(2), blob(3)))
        ->whenResolvedDo([this](const Outcome& outcome) {
          // Has to come before `send`, which fills the same slot with the next request.
          request_.clear();
          if (outcome.isData()) items_.set(outcome[0]);
          // A feed that still shows an error is replaced at the next call of `activityB`.
          if (outcome.isError()) items_.setError(outcome[0]);
          if (!latest_.empty()) send();
        })
        ->attachTo(this, request_);
  }

  const std::string userId_;
  const Ref<HxWorkerThread> worker_ = make<HxWorkerThread>(kWorker);
  const AnyBehavior rows_;
  Values latest_;  // packed rows that the worker hasn't seen
  ActionSlot request_;
  Variable<Value> items_{HxUnknown::value()};
  Behavior<Table> named_;
};

struct State {
  ~State() {
    if (feed) feed->close();
  }
  Ref<Feed> feed;
};

// On the worker.

struct Days final : ModuleState {
  HxActivity::DayOf dayOf = &HxActivity::localDayOf;
};

/// The day in a time zone twelve hours ahead of UTC, so that tests don't depend on the device's
/// time zone.
std::string testDayOf(const std::string& date) {
  // For example, 13:00 on the 1st becomes 01:00 on the 2nd, so the day is the 2nd. If no later
  // time can be computed, the day is "".
  constexpr double kHalfADay = 12 * 60 * 60;
  const auto later =
      LkDate::addTimeInSeconds(LkDate::splitIso8601DateUptoSeconds(date).first, kHalfADay);
  return later ? later->substr(0, 10) : "";
}

Table eventOf(const char* type, const Row& row) {
  const Value date = row.value(2);
  return {{"type", type},
          {"date", date},
          {"bookmark", date},
          {"users", Table::list({Table{{"id", row.value(1)}}})},
          {"photos", Table::list({row.value(0)})}};
}

Table process(const std::string& userId, const Block& favorites, const Block& assets,
              const Block& albumAssets, const Block& comments) {
  std::vector<Value> events;
  for (Row row : Rows(comments->bytes())) {
    Table event = eventOf("new comment", row);
    // Column 5 is `body`, the first of the six columns about the comment itself.
    const Table author = ZuCatComments::formatComment(row, 5)["author"].table();
    // Replaces the bare id from `eventOf` with the author, whose names come with the comment's
    // row.
    event.set("users", Table::list({author}));
    event.set("comment", Table{{"body", row.value(5)}, {"id", row.value(3)}});
    event.set("yourPhotos", row.text(4) == userId);
    events.push_back(event);
  }
  for (Row row : Rows(assets->bytes())) events.push_back(eventOf("new asset", row));
  for (Row row : Rows(favorites->bytes())) {
    Table event = eventOf("new favorite", row);
    event.set("yourPhotos", row.text(3) == userId);
    events.push_back(event);
  }
  for (Row row : Rows(albumAssets->bytes())) {
    Table event = eventOf("new asset in album", row);
    event.set("album", Table{{"id", row.value(3)}, {"name", row.value(4)}});
    events.push_back(event);
  }
  // Latest first, comparing the dates as text. Events with the same date keep the order in which
  // they were added above: comments, assets, favorites, album assets.
  std::ranges::stable_sort(events, std::greater(),
                           [](const Value& event) { return event.table()["date"].toText(); });
  return HxActivity::rollUpActivity(Table::list(Args(events.data(), events.size())),
                                    Universe::current().state<Days>().dayOf);
}

}  // namespace

Behavior<Table> ZuCatActivity::activityB(Catalog& catalog, int limit) {
  Ref<Feed>& feed = catalog.state<State>().feed;
  // The shared feed is reused while it works. One that is closed or shows an error is replaced,
  // which also starts a new worker.
  if (!feed || feed->hasBeenOrWillBeClosed() || feed->items()->isErrorNow()) {
    if (feed) feed->close();
    feed = make<Feed>(catalog, limit);
  }
  // Each caller gets a relay of its own, so closing one doesn't take the feed away from the
  // others.
  return feed->items()->relayB(/*autoClose=*/true);
}

Running<void> ZuCatActivity::setActivityBookmarkP(Catalog& catalog, std::string_view bookmark) {
  return ZuUserSettings::setActivityBookmarkP(catalog.zuUser(), catalog.getCatalogId(),
                                              std::string(bookmark));
}

Behavior<Value> ZuCatActivity::activityBookmarkB(Catalog& catalog) {
  return ZuUserSettings::getActivityBookmarkB(catalog.zuUser(), catalog.getCatalogId());
}

void ZuCatActivity::addWorkerTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxRequestDispatcher::onMessage(kProcessActivity, &process);
    HxRequestDispatcher::onMessage("debug_coerceDatesToTestTimeZone",
                                   [] { Universe::current().state<Days>().dayOf = &testDayOf; });
  });
}

}  // namespace talvo
