/*
 * Builds the index queries behind each grouping view and turns their answers into tables for
 * screens. A view name leads to one shared, constant builder. Its root query finds the
 * collections, and the ids made from those rows carry all that is needed to query one collection's
 * photos and to build its heading later. The builders keep no state between calls, whereas a
 * CollectionInfos remembers its last rows and records, so that the next answer only costs work for
 * the photos that changed.
 */
#include "catalog/ZuCatCollectionQueries.h"

#include "accounts/ZuAccountService.h"
#include "catalog/CollectionId.h"
#include "catalog/EventGrouping.h"
#include "catalog/LiveQuery.h"
#include "catalog/ZuCatUsers.h"
#include "core/HxUnknown.h"
#include "core/ListChanges.h"
#include "runtime/HxZString.h"
#include "transfers/HxZuContentTypes.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using ZuCatCollectionQueries::Builder;
using ZuCatCollectionQueries::CollectionInfos;
using ZuCatCollectionQueries::kPhotoColumns;
using Text = std::string_view;

// Reads the columns by position, so the indices have to follow the order in kPhotoColumns. The
// last three columns there serve other purposes and don't get into the record.
Table photoOf(const Row& row) {
  auto type = row.as<std::optional<int>>(5);
  // The fields are in alphabetical order, as a table stores them. So the table doesn't have to sort
  // them for each photo.
  Value fields[][2] = {
      {"aspectRatio", row.value(1)},
      {"captureDate", row.value(4)},
      {"contentType",
       type ? Value(HxZuContentTypes::contentTypeForContentTypeNumber(*type, true)) : Value()},
      {"duration", row.value(6)},
      {"favoritedCount", row.as<int>(3)},
      {"id", row.value(0)},
      {"thumbnailMD5", row.value(2)}};
  // The array of pairs is passed as one flat run of keys and values: 7 fields make 14 values.
  return Table::takeRecord({fields[0], 2 * std::size(fields)});
}

// Days and events.

constexpr const char* kDayColumns = R"(
    coreInfo.displayDate, coreInfo.eventName, coreInfo.eventNameLC,
    MIN(coreInfo.captureDate) as minCaptureDate)";
/// On each day, events come before the photos without an event.
constexpr const char* kByDay = R"(
    GROUP BY displayDate, eventName
    ORDER BY displayDate DESC,
      case when eventName != '' then 1 else '9999-01-01' end,
      minCaptureDate DESC)";
// An event has one row for each of its days, and also for each spelling of its name. Sorting by
// the lower-case name first puts all these rows next to each other, before they are grouped into
// events.
constexpr const char* kByEvent = R"(
    GROUP BY displayDate, eventName
    ORDER BY eventNameLC ASC, displayDate DESC, minCaptureDate DESC)";
/// Of photos with the same capture date, copies come last, the latest copy first.
constexpr const char* kByCaptureDate = R"(
    ORDER BY captureDate, timestamp ASC,
      case when copyTimestamp is null then 0 else 1 end, copyTimestamp DESC,
      coreInfo.docId)";

// The number of fields tells both kinds of id apart: one for a day without an event, four for an
// event. `spanOf` reads them back by position, so both functions have to change together.
std::string idOf(Text kind, const EventGrouping::Entry& entry) {
  if (entry.eventName.empty()) return CollectionId::make({kind, entry.startDate});
  return CollectionId::make(
      {kind, entry.eventName, entry.startDate, entry.endDate, entry.eventNameLC});
}

// Ids of days and of events have the same layout in both views, so one query serves the photos of
// either.
class DaysAndEvents : public Builder {
  PhotoQuery collectionQuery(Text id, const PhotoScope& scope) const final {
    const auto [name, first, last] = spanOf(id);
    Log& log = LkLogging::log("ZuCatalogService :: events ");
    log.debug(" Collection Id is %s", id);
    log.debug(" Event Name LC %s", name);
    log.debug(" Start Date %s", first);
    log.debug(" End Date %s", last);
    PhotoQuery query(kPhotoColumns, "coreInfo");
    // This condition also applies when the name is empty. The collection of a day then leaves out
    // the photos that belong to an event on that day, as these are in a collection of their own.
    query.where("coreInfo.eventNameLC == ?", name);
    if (first == last) {
      query.where("coreInfo.displayDate == ?", first);
    } else {
      // Both ends are included. An event from 2024-05-01 to 2024-05-03 covers three days.
      query.where("coreInfo.displayDate >= ?", first).where("coreInfo.displayDate <= ?", last);
    }
    return query.in(scope).end(kByCaptureDate);
  }
  LiveOptions collectionOptions(Text id, const PhotoScope& scope) const final {
    const auto [name, first, last] = spanOf(id);
    // The key names the album, the span and the filters, because each of them changes the rows.
    // Photos of the day 2024-05-01 in album "a1" with the filter "videos" get
    // "a1::2024-05-01:2024-05-01:videos". The view isn't part of the key, since both views run the
    // same query for the same span.
    std::string key = scope.albumId + ":" + name + ":" + first + ":" + last;
    for (const std::string& filter : scope.filter) key += ":" + filter;
    return {.cacheKey = key};
  }

 protected:
  struct Span {
    std::string event;  // in lower case; empty for a day without one
    std::string firstDay;
    std::string lastDay;
  };
  static Span spanOf(Text text) {
    CollectionId id(text);
    // A day without an event starts and ends on the same date, which is the id's only field.
    if (id.fields.size() < 2) return {"", id[0], id[0]};
    return {id[3], id[1], id[2]};
  }
};

// Serves two views, with and without the days that have no event. The flag only matters for the
// root query: without those days in the list, no ids are made for them.
class DateView final : public DaysAndEvents {
 public:
  explicit DateView(bool hasEventsOnly) : hasEventsOnly_(hasEventsOnly) {}

  AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const override {
    PhotoQuery query(kDayColumns, "coreInfo");
    if (hasEventsOnly_) query.where("eventName != ''");
    return query.in(scope).end(kByDay).askB(catalog.indexStore(), {.calm = 1.5});
  }

 private:
  Table collectionsOf(const Value& answer) const override {
    Table entries;
    // The answer is dereferenced without a check, here and in the other views. This relies on
    // `mapRootCollectionInfoFn`, which handles absent and unknown answers before it calls
    // `collectionsOf`.
    for (const auto& entry : EventGrouping::byDate(*rowsIn(answer))) {
      Table shown{{"id", idOf("date", entry)},
                  {"name", entry.startDate},
                  {"lcname", entry.startDate},
                  {"eventNameFirst", false}};
      // An entry has either `displayDate` or the three event fields, never both. Its `name` is the
      // first day in either case.
      if (entry.eventName.empty()) {
        shown.set("displayDate", entry.startDate);
      } else {
        shown.set("eventName", entry.eventName);
        shown.set("startDate", entry.startDate);
        shown.set("endDate", entry.endDate);
      }
      entries.append(shown);
    }
    return entries;
  }
  // Takes everything from the id, so the heading is known before the index has answered.
  Table collectionHead(Text text) const override {
    const Span span = spanOf(text);
    Table head{{"name", span.firstDay}, {"displayDate", span.firstDay}, {"eventNameFirst", false}};
    if (!span.event.empty()) {
      // The first field is the event's name as it was written, while `span.event` is in lower case
      // for comparisons. For a day, the first field would be the date, hence the check above.
      head.set("eventName", CollectionId(text)[0]);
      head.set("startDate", span.firstDay);
      head.set("endDate", span.lastDay);
    }
    return head;
  }

  const bool hasEventsOnly_;
};

class EventsView final : public DaysAndEvents {
 public:
  AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const override {
    PhotoQuery query(kDayColumns, "coreInfo");
    return query.where("eventName != ''").in(scope).end(kByEvent).askB(catalog.indexStore());
  }

 private:
  Table collectionsOf(const Value& answer) const override {
    Table entries;
    for (const auto& event : EventGrouping::byEvent(*rowsIn(answer)))
      entries.append(Table{{"id", idOf("event", event)},
                           {"name", event.eventName},
                           {"lcname", event.eventNameLC},
                           {"eventName", event.eventName},
                           {"startDate", event.startDate},
                           {"endDate", event.endDate},
                           {"eventNameFirst", true}});
    return entries;
  }
  Table collectionHead(Text text) const override {
    const Span span = spanOf(text);
    const std::string name = CollectionId(text)[0];
    return {{"name", name},
            {"displayDate", span.firstDay},
            {"eventName", name},
            {"startDate", span.firstDay},
            {"endDate", span.lastDay},
            {"eventNameFirst", true}};
  }
  // Photos without an event don't appear in this view, so the default of counting everything in
  // the scope would give too high a number.
  PhotoQuery countedRows(const char* columns, const PhotoScope& scope) const override {
    return PhotoQuery(columns, "coreInfo").where("coreInfo.eventName != ''").in(scope);
  }
};

// Tags.

class TagView final : public Builder {
 public:
  // One class serves all three tag views: `view` goes into the collection ids, and `kind` selects
  // the rows of the table tags.
  TagView(const char* view, const char* kind) : view_(view), kind_(kind) {}

  AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const override {
    // Some photos have "Beach" and others "beach", which is the same tag.
    PhotoQuery query("lcTag, MIN(tag)", "tags");
    // Grouping by the lower-case tag gives one row for all spellings, and MIN picks one of them to
    // show. The id is made from the lower-case tag, so it doesn't depend on which spelling is
    // picked.
    return query.where("tagKind = ?", kind_)
        .in(scope)
        .end("GROUP BY lcTag ORDER BY lcTag")
        .askB(catalog.indexStore());
  }

 private:
  Table collectionsOf(const Value& answer) const override {
    Table entries;
    const Rows rows = *rowsIn(answer);
    for (auto [lower, tag] : rows.as<Text, Text>())
      entries.append(
          Table{{"id", CollectionId::make({view_, lower})}, {"name", tag}, {"lcname", lower}});
    return entries;
  }
  PhotoQuery collectionQuery(Text id, const PhotoScope& scope) const override {
    return PhotoQuery(kPhotoColumns, "coreInfo")
        .join("tags ON coreInfo.docId == tags.docId")
        .where("tagKind = ?", kind_)
        .where("lcTag == ?", CollectionId(id)[0])
        .in(scope)
        .end("ORDER BY captureDate, coreInfo.docId");
  }
  Table collectionHead(Text id) const override { return {{"name", CollectionId(id)[0]}}; }
  // Counts rows of tags directly, without a join to coreInfo. A photo with three tags of this kind
  // therefore counts as three.
  PhotoQuery countedRows(const char* columns, const PhotoScope& scope) const override {
    return PhotoQuery(columns, "tags").where("tagKind = ?", kind_).in(scope);
  }

  const char* const view_;
  const char* const kind_;
};

// Who added the photos.

class AddedByView final : public Builder {
 public:
  /// A record of `importers`, `users` and `currentUser`; absent until all are known.
  AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const override {
    PhotoQuery query("DISTINCT importedBy", "coreInfo");
    AnyBehavior importers = query.in(scope).end("ORDER BY importedBy").askB(catalog.indexStore());
    AnyBehavior known = LkReactive::callB(
        [](Value importers, Value users, Value me) -> Value {
          // Importers and users have to be there, or the result is absent. The current user's id
          // is passed on unchecked; if it is missing, no importer gets the label for "me".
          if (!rowsIn(importers) || !users.isTable()) return {};
          return Table{{"importers", importers}, {"users", users}, {"currentUser", me}};
        },
        {importers, ZuCatUsers::catalogUsersB(catalog), ZuAccountService::currentUserIdB()});
    // The importer query is opened here and isn't returned, so closing the combined behavior has
    // to close it too.
    known->addCloseTarget(importers.get());
    return known;
  }

 private:
  Table collectionsOf(const Value& answer) const override {
    const Table known = answer.table();
    const Rows importers = *rowsIn(known["importers"]);
    struct Entry {
      std::string id, name, lower;
    };
    // The rows come sorted by the importer's id, but the list is shown by name. Names are only
    // known after the lookup among the users, so the entries are collected first and sorted
    // afterwards.
    std::vector<Entry> entries;
    for (Row row : importers) {
      const std::string id(row.text(0));
      // Stays in place if no user has this id, or if the user has no name.
      std::string name = fromZString("$$$/ZuCatalogService/UnknownUser=(unknown user)");
      bool isOwner = false;
      for (const Value& user : known["users"].table().items()) {
        if (!user.isTable() || user.table()["_id"] != id) continue;
        // An empty name would be left out of the collection's id, which then stands for the photos
        // without a known importer.
        if (const auto text = user.table()["full_name"].textOrEmpty(); !text.empty()) name = text;
        isOwner = user.table()["role"] == "owner";
      }
      // The label with its suffix only goes into the id, from where `collectionHead` takes it as
      // the heading. The list itself shows and sorts by the plain name. For an owner who is also
      // the current user, "Me" wins.
      std::string label = name;
      if (known["currentUser"] == id) {
        label = fromZString("$$$/ZuCatalogService/Me=^1 ^U+2014 Me", name);
      } else if (isOwner) {
        label = fromZString("$$$/ZuCatalogService/CatalogOwner=^1 ^U+2014 Library Owner", name);
      }
      // If the importer is empty, the id keeps just the label. `collectionQuery` then finds a
      // single field and asks for photos whose importer is empty.
      entries.push_back(
          {CollectionId::make({"addedBy", id, label}), name, LkStringUtils::lower(name)});
    }
    // The ids decide between equal names, so that two people with the same name don't swap places
    // from one answer to the next.
    std::ranges::sort(entries, [](const Entry& a, const Entry& b) {
      int order = LkStringUtils::localizedStandardStringCompare(a.lower, b.lower);
      return order != 0 ? order < 0 : a.id < b.id;
    });
    Table shown;
    for (const Entry& entry : entries)
      shown.append(Table{{"id", entry.id}, {"name", entry.name}, {"lcname", entry.lower}});
    return shown;
  }
  PhotoQuery collectionQuery(Text text, const PhotoScope& scope) const override {
    CollectionId id(text);
    // If the id has only one field, that is a name: these photos have no known importer.
    const std::string importer = id.fields.size() < 2 ? "" : id[0];
    return PhotoQuery(kPhotoColumns, "coreInfo")
        .where("importedBy == ?", importer)
        .in(scope)
        .end("ORDER BY captureDate DESC, coreInfo.docId");
  }
  Table collectionHead(Text text) const override {
    CollectionId id(text);
    // The label is the last field whether or not the id has an importer before it, so this works
    // for both forms.
    return {{"name", id.fields.empty() ? "" : id.fields.back()}};
  }
};

// Photos that have to be uploaded or downloaded.

class UploadStatusView final : public Builder {
 public:
  AnyBehavior queryRootCollectionInfoB(Catalog& catalog, const PhotoScope& scope) const override {
    PhotoQuery query("DISTINCT uploadStatusWithDeviceId", "zuUploadStatusForView");
    return query.in(scope)
        .end("ORDER BY uploadStatusWithDeviceId")
        .askB(catalog.indexStore(), {.calm = 1.5});
  }

 private:
  Table collectionsOf(const Value& answer) const override {
    Table entries;
    const Rows rows = *rowsIn(answer);
    for (auto [status] : rows.as<Text>()) {
      // The preference is read each time an answer is converted, not as part of the query. Rows
      // with this status may thus be in the answer without being shown.
      if (status == "downloadingOriginal" && !LkPrefs::get("DownloadOriginals").isTrue()) continue;
      entries.append(Table{{"id", CollectionId::make({"status", status})},
                           {"name", nameOf(status)},
                           {"lcname", status}});
    }
    return entries;
  }
  PhotoQuery collectionQuery(Text id, const PhotoScope& scope) const override {
    // Starts from the upload status and joins coreInfo, because the photo columns are only found
    // there.
    return PhotoQuery(kPhotoColumns, "zuUploadStatusForView")
        .join("coreInfo ON zuUploadStatusForView.docId == coreInfo.docId")
        .where("uploadStatusWithDeviceId == ?", CollectionId(id)[0])
        .in(scope)
        .end("ORDER BY zuUploadStatusForView.captureDate DESC, coreInfo.docId");
  }
  LiveOptions collectionOptions(Text, const PhotoScope&) const override { return {.calm = 0.5}; }
  Table collectionHead(Text id) const override { return {{"name", nameOf(CollectionId(id)[0])}}; }

  // Returns an absent value for a status that isn't in the table. Its collection is still listed,
  // but without a name.
  static Value nameOf(Text status) {
    constexpr Text kOtherDevice = "uploadingOtherDevice";  // the device's name follows
    // Has to be a test of the prefix, since the rest differs by device:
    // "uploadingOtherDeviceStudio" becomes "Uploading Originals from Studio".
    if (status.starts_with(kOtherDevice))
      return fromZString("$$$/ZuCatalogService/uploadingOtherDevice=Uploading Originals from ^1",
                         status.substr(kOtherDevice.size()));
    static constexpr std::pair<Text, Text> kNames[] = {
        {"uploaded", "$$$/ZuCatalogService/Uploaded=Uploaded"},
        {"notUploadedStage2-original", "$$$/ZuCatalogService/Original=Uploading Originals"},
        {"_conflict", "$$$/ZuCatalogService/ConflictReel=Conflicts"},
        {"notUploaded", "$$$/ZuCatalogService/NotUploaded=Not Uploaded"},
        {"notUploaded_metadataOnly", "$$$/ZuCatalogService/NotUploaded=Not Uploaded"},
        {"uploadingNow", "$$$/ZuCatalogService/UploadingNow=Uploading Now"},
        {"notUploadedNew", "$$$/ZuCatalogService/NotUploadedNew=Uploading New Photos"},
        {"notUploadedChanged", "$$$/ZuCatalogService/NotUploadedChanged=Uploading Changes"},
        {"downloadingOriginal",
         "$$$/ZuCatalogService/uploadingFromOtherDevice=Downloading Originals"},
        {"recoveryEffort_original",
         "$$$/ZuCatalogService/recoveryEffort_original=Recovering Originals"},
        {"originalLost", "$$$/ZuCatalogService/originalLost=Missing"}};
    // Compares the whole status, so "notUploaded" doesn't also catch "notUploadedNew". Two
    // statuses share the text "Not Uploaded" but remain separate collections, as their ids differ.
    for (auto [known, name] : kNames)
      if (known == status) return fromZString(name);
    return {};
  }
};

// The map is created on first use and never destroyed. References from `getBuilder`, and functions
// that have captured a builder, therefore stay valid until the program ends.
const std::map<Text, std::unique_ptr<const Builder>>& builders() {
  static const auto* kBuilders = [] {
    auto* all = new std::map<Text, std::unique_ptr<const Builder>>;
    all->emplace("date", std::make_unique<DateView>(false));
    all->emplace("dateEventsOnly", std::make_unique<DateView>(true));
    all->emplace("events", std::make_unique<EventsView>());
    all->emplace("keywords", std::make_unique<TagView>("keywords", "k"));
    all->emplace("people", std::make_unique<TagView>("people", "p"));
    all->emplace("places", std::make_unique<TagView>("places", "g"));
    all->emplace("addedBy", std::make_unique<AddedByView>());
    all->emplace("zuUploadStatus", std::make_unique<UploadStatusView>());
    return all;
  }();
  return *kBuilders;
}

}  // namespace

std::function<Value(const Value&)> Builder::mapRootCollectionInfoFn() const {
  // Captures the builder itself, so the function must not be called after the builder is gone.
  return [this](const Value& answer) -> Value {
    if (answer.isAbsent()) return {};
    // An unknown answer gives an empty list with a flag, so that screens can tell it from a view
    // without collections.
    if (HxUnknown::isUnknown(answer)) return Table{{"collections", Table()}, {"isUnknown", true}};
    return Table{{"collections", collectionsOf(answer)}};
  };
}

Behavior<Rows> Builder::queryCollectionInfoB(Catalog& catalog, Text collectionId,
                                             const PhotoScope& scope) const {
  return collectionQuery(collectionId, scope)
      .askB(catalog.indexStore(), collectionOptions(collectionId, scope));
}
Promise<Rows> Builder::queryCollectionInfoP(Catalog& catalog, Text collectionId,
                                            const PhotoScope& scope) const {
  // Asks once, so the view's live options don't apply here.
  return collectionQuery(collectionId, scope).askP(catalog.indexStore());
}
CollectionInfos Builder::mapCollectionInfoFn(Text collectionId) const {
  // Each call makes a converter with an empty memory. Keep one converter for each running query,
  // since a new one would create all records again.
  return CollectionInfos(collectionHead(collectionId));
}

PhotoQuery Builder::countedRows(const char* columns, const PhotoScope& scope) const {
  return PhotoQuery(columns, "coreInfo").in(scope);
}
constexpr const char* kCount = "count(*)";

Behavior<int64_t> Builder::queryCollectionCountB(Catalog& catalog, const PhotoScope& scope) const {
  return mapRowsB<int64_t>(countedRows(kCount, scope).askB(catalog.indexStore()),
                           [](const std::optional<Rows>& rows) {
                             // A count always has one row, even if nothing matches, so the first
                             // row can be read without a check. Without rows the result is unknown
                             // rather than 0, which would mean that there are no photos.
                             return rows ? (*rows)[0].value(0) : HxUnknown::value();
                           });
}
Promise<int64_t> Builder::queryCollectionCountP(Catalog& catalog, const PhotoScope& scope) const {
  return countedRows(kCount, scope).askP(catalog.indexStore())->mapDataP([](Rows rows) {
    return rows[0].integer(0);
  });
}

Behavior<std::optional<bool>> Builder::queryHasAnyItemsB(Catalog& catalog,
                                                         const PhotoScope& scope) const {
  // Only the presence of a row matters, not its value. One row is enough for the answer, so the
  // limit spares the index from going through the rest.
  return mapRowsB<std::optional<bool>>(
      countedRows("1", scope).end("LIMIT 1").askB(catalog.indexStore()),
      [](const std::optional<Rows>& rows) { return rows ? Value(!rows->empty()) : Value(); });
}
Promise<bool> Builder::queryHasAnyItemsP(Catalog& catalog, const PhotoScope& scope) const {
  return countedRows("1", scope).end("LIMIT 1").askP(catalog.indexStore())->mapDataP([](Rows rows) {
    return !rows.empty();
  });
}

bool ZuCatCollectionQueries::isValidViewGrouping(std::string_view view) {
  return builders().contains(view);
}

const Builder& ZuCatCollectionQueries::getBuilder(std::string_view view) {
  // Names have to match exactly. Check with `isValidViewGrouping` first if the name may be
  // unknown.
  auto found = builders().find(view);
  if (found == builders().end())
    throw Error("Cannot construct builder for view : builder for view " + std::string(view));
  return *found->second;
}

// Relies on `photos_` having the record of each row in `rows_` at the same position, so both are
// replaced together at the end. On the first call both are empty, and every row counts as new.
Table CollectionInfos::photosOf(const Rows& rows) {
  const auto changes = listChanges(rows_.size(), rows.size(), [&](size_t old, size_t next) {
    // Compares all columns, including those that the record doesn't show. A change in just one of
    // these also creates a new record.
    return rows_.bytes(old) == rows.bytes(next);
  });
  std::vector<Value> photos;
  photos.reserve(rows.size());
  const Value* before = photos_.items().begin();
  size_t old = 0;
  // Copies the unchanged records before each change, then adds new ones and skips those that are
  // gone. If rows A B C D become A X C D, the change has old 1, gone 1, next 1 and come 1: A is
  // copied, X is created, and `old` moves to 2. C and D follow after the loop.
  for (const ListChange& change : changes) {
    photos.insert(photos.end(), before + old, before + change.old);
    for (size_t i = 0; i < change.come; i++) photos.emplace_back(photoOf(rows[change.next + i]));
    old = change.old + change.gone;
  }
  photos.insert(photos.end(), before + old, before + photos_.length());
  photos_ = Table::takeList(photos);
  rows_ = rows;
  return photos_;
}

Table CollectionInfos::operator()(const Value& answer) {
  const auto rows = rowsIn(answer);
  // Without rows, the remembered rows and records stay untouched. The next real answer is then
  // compared with the last one that had rows.
  const Table photos = rows ? photosOf(*rows) : Table();
  // Counts photos that have a favorite, not the favorites: counts of 0, 2 and 5 give 2.
  int favorites = 0;
  if (rows)
    for (Row row : *rows) favorites += row.as<int>(3) > 0;
  // Works on a copy, so that fields set for one answer, such as `photosUnknown`, don't show up in
  // the next.
  Table info = head_.copy();
  if (photos.empty()) info.set("eventNameFirst", {});
  if (!rows) info.set("photosUnknown", true);
  info.set("assetCount", photos.length());
  info.set("favoritedAssets", favorites);
  info.set("photos", photos);
  return info;
}

// Expects its own column order, in which the favorites are at 2 and the content type at 6, so rows
// of kPhotoColumns don't fit. It remembers nothing and creates all records on each call.
Table ZuCatCollectionQueries::maelstra_makeCollectionInfo(const Value& answer) {
  Table photos;
  int favorites = 0;
  if (auto rows = rowsIn(answer)) {
    for (Row row : *rows) {
      if (row.as<int>(2) > 0) favorites++;
      photos.append(Table{
          {"id", row.value(0)},
          {"aspectRatio", row.value(1)},
          {"favoritedCount", row.value(2)},
          {"captureDate", row.value(3)},
          {"importedBy", row.value(4)},
          {"favoritedUsers", row.value(5)},
          {"contentType", HxZuContentTypes::contentTypeForContentTypeNumber(row.as<int>(6))}});
    }
  }
  // An answer without rows gives the same result as one with no photos: an empty list and zero
  // counts. A caller that needs the difference has to look at the answer itself.
  return {{"photos", photos},
          {"assetCount", photos.length()},
          {"favoritedAssets", favorites},
          {"contentTypeNumber", 0}};
}

}  // namespace talvo
