/*
 * Names the events of photos and finds other events close to a collection. Attaching, renaming and
 * removing an event all end in one edit that also stamps the time of the change. The search turns
 * a collection's id into a range of days, asks the index for events in it and reduces the rows to
 * a few names.
 */
#include "catalog/ZuCatEvents.h"

#include "catalog/CatalogDocuments.h"
#include "catalog/PhotoScope.h"
#include "documents/AssetFields.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

constexpr int kWindow = ZuCatEvents::kEventCoalesceThreshold;

// The stamp is added here so that no change of an event can go without it. The tables are taken by
// value because the edit goes on after the caller has returned.
Running<void> changeP(Catalog& catalog, Table photoIds, Table overlay) {
  overlay.set("eventTimestamp", LkDate::timeInIso8601Format());
  co_await CatalogDocuments::editPhotosP(catalog, photoIds, overlay);
}

// The placeholder is for the day from which distances are measured. An event gives one row for
// each of its days.
constexpr const char* kNearbyColumns = R"(
    DISTINCT eventName, displayDate,
    abs( julianday( displayDate ) - julianday( ? ) ) AS distance)";

/// Returns the day that is a number of days later.
std::string movedBy(const std::string& day, int days) {
  // Days are moved as midnights, and the time is cut off again: "2012-03-03" and -2 give
  // "2012-03-01". A day that can't be read is returned unchanged.
  auto moved = LkDate::addTimeInSeconds(day + "T00:00:00", days * 86400.0);
  return moved ? moved->substr(0, day.size()) : day;
}

// Expects the nearest rows first, since it stops once `limit` names are found. It then sorts them
// by day, latest first: Lake on 2 May and Fjord on 4 May come out as Fjord, Lake. Names with the
// same day keep their order of distance.
Table namesIn(const Rows& rows, size_t limit) {
  std::vector<std::pair<std::string_view, std::string_view>> picked;  // day and name
  for (auto [name, day] : rows.as<std::string_view, std::string_view>()) {
    if (picked.size() == limit) break;
    auto known = std::ranges::find(picked, name, [](const auto& pick) { return pick.second; });
    if (known == picked.end()) {
      picked.emplace_back(day, name);
    } else {
      known->first = day;
    }
  }
  std::ranges::stable_sort(picked, std::greater(), [](const auto& pick) { return pick.first; });
  Table names;
  for (const auto& [day, name] : picked) names.append(name);
  return names;
}

PhotoQuery nearbyEvents(std::string_view collectionId, std::string_view albumId) {
  if (collectionId.empty())
    throw Error("ZuCatalogService:nearbyEventsP: The collectionId must be non-empty string");
  const CollectionId id = ZuCatEvents::decodeId(collectionId);
  // An event's collection has its first day, last day and name in fields 1 to 3. A date's
  // collection has just the day, in field 0, which then serves as both ends.
  const bool isEvent = id.fields.size() >= 2;
  const std::string first = id[isEvent ? 1 : 0];
  const std::string last = isEvent ? id[2] : first;
  const int span = LkDate::differenceInDays(first, last).value_or(0);

  PhotoQuery query(kNearbyColumns, "coreInfo");
  // Distances count from the middle of an event. From 1 to 7 May the span is 6, so the middle is 4
  // May, while the window of six days is added at both ends: 25 April to 13 May.
  query.argument(span > 1 ? movedBy(first, span / 2) : first)
      .where("eventNameLC != ''")
      .where("displayDate >= ?", movedBy(first, -kWindow))
      .where("displayDate <= ?", movedBy(last, kWindow));
  // An event isn't its own neighbour. For a single date nothing is left out, so the event of that
  // day may be among the results.
  if (isEvent) query.where("eventNameLC != ?", id[3]);
  return query.in({.albumId = std::string(albumId)})
      .end("ORDER BY distance ASC, displayDate DESC, eventName ASC");
}

}  // namespace

Running<void> ZuCatEvents::attachEventToPhotosP(Catalog& catalog, const Table& photoIds,
                                                std::string_view eventName) {
  // Raised in the call itself, before there is a promise.
  if (eventName.empty())
    throw Error("ZuCatalogService:attachEventToPhotosP: eventName must be non-empty string");
  std::string name = LkStringUtils::trim(eventName);
  std::ranges::replace(name, '\t', ' ');  // the id of the event's track has tabs between its parts
  Table overlay;
  AssetFields::eventName.set(overlay, name);
  return changeP(catalog, photoIds, overlay);
}

Running<void> ZuCatEvents::removeEventFromPhotosP(Catalog& catalog, const Table& photoIds) {
  Table overlay;
  AssetFields::eventName.remove(overlay);
  return changeP(catalog, photoIds, overlay);
}

Running<void> ZuCatEvents::renameEventP(Catalog& catalog, std::string_view newEventName,
                                        const Table& photoIds) {
  if (newEventName.empty())
    throw Error("ZuCatalogService:renameEventP: The new event name must be non-empty string");
  // Only the photos passed in get the new name; others with the old name keep it.
  return attachEventToPhotosP(catalog, photoIds, newEventName);
}

Promise<Table> ZuCatEvents::nearbyEventsP(Catalog& catalog, std::string_view collectionId,
                                          std::string_view albumId, size_t limit) {
  return nearbyEvents(collectionId, albumId)
      .askP(catalog.indexStore())
      ->mapDataP([limit](Rows rows) { return namesIn(rows, limit); });
}

}  // namespace talvo
