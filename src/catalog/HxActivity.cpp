/*
 * Folds a list of events into feed items. The grouping functions each hand an event type and a key
 * function to `candidatesOf`, which makes one scored candidate per key and day. `rollUpActivity`
 * runs the groupings over the same events, sorts their candidates by score and lets each event be
 * claimed by the best one that holds it. It then walks the events in order and emits a claiming
 * candidate once, at the first event it claimed. Positions count from 1, as table lists do.
 */
#include "catalog/HxActivity.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/LkTableUtils.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxActivity::DayOf;
using HxActivity::Positions;
using LkTableUtils::derefOpt;

std::string userOf(const Table& event) { return derefOpt(event, "users", 1, "id").textOrEmpty(); }

/// A list without duplicates. Records are compared by their id.
struct Gathered {
  // Keeps the first of several equal elements, in the order they came. A value that isn't a table,
  // such as an absent field, adds nothing.
  void add(const Value& more) {
    if (!more.isTable()) return;
    for (const Value& element : more.table().items()) {
      const Value id = element.isTable() ? element.table()["id"] : element;
      if (known.insert(id.toText()).second) list.append(element);
    }
  }
  Table list;
  std::set<std::string> known;
};

// Sorts by first name, then last name, in the order of the user's language, with the id as last
// resort. `idOf` reads the users in list order, so a fixed order keeps an item's id from depending
// on whose event came first.
Table byName(const Table& users) {
  std::vector<Value> sorted(users.items().begin(), users.items().end());
  std::ranges::stable_sort(sorted, [](const Value& a, const Value& b) {
    for (const char* key : {"first_name", "last_name"}) {
      int order = LkStringUtils::localizedStandardStringCompare(derefOpt(a, key).textOrEmpty(),
                                                                derefOpt(b, key).textOrEmpty());
      if (order != 0) return order < 0;
    }
    return derefOpt(a, "id").textOrEmpty() < derefOpt(b, "id").textOrEmpty();
  });
  return Table::list(Args(sorted.data(), sorted.size()));
}

/// Returns the item for a group: its latest event, with the users and photos of all its events.
Table itemOf(const Table& events, const std::vector<size_t>& positions) {
  // Positions ascend and the latest event comes first, so position 0 of the group is its latest
  // event. The copy keeps the caller's event unchanged.
  Table item = events[positions[0]].table().copy();
  Gathered users, photos;
  for (size_t position : positions) {
    const Table event = events[position].table();
    users.add(event["users"]);
    photos.add(event["photos"]);
    // Older events only fill in fields that the later ones lack. Users and photos are replaced by
    // the gathered lists below.
    for (auto [key, value] : event)
      if (item[key].isAbsent()) item.set(key, value);
  }
  item.set("users", byName(users.list));
  item.set("photos", photos.list);
  return item;
}

/// The fields that an item only has until `rollUpActivity` has chosen between the groups.
constexpr const char *kFit = "fit", *kPositions = "usedIndices", *kAlgorithm = "rollupAlgorithm";

/// A rule for grouping: events of one type that have the same key and day belong together.
struct GroupingRule {
  const char* type;
  const char* name;
  std::string (*keyOf)(const Table& event);
};
Table candidatesOf(const GroupingRule& rule, const Table& events, const Positions& used,
                   const DayOf& dayOf) {
  const auto [m, b] = HxActivity::activityCoefficients(rule.type);
  std::vector<std::vector<size_t>> groups;
  std::map<std::string, size_t> byKey;
  for (size_t position = 1; position <= events.length(); position++) {
    const Table event = events[position].table();
    if (event["type"] != rule.type) continue;
    const Value& date = event["date"];
    // The line break keeps the rule's key apart from the day. Dates given as numbers become text
    // first, because `dayOf` takes text.
    const std::string key =
        rule.keyOf(event) + "\n" +
        dayOf(date.isNumber() ? LkDate::timeInIso8601Format(date.number()) : date.textOrEmpty());
    auto [known, isNew] = byKey.emplace(key, groups.size());
    // `byKey` holds an index into `groups`, so groups stay in the order of their latest events
    // rather than in that of their keys.
    if (isNew) groups.emplace_back();
    groups[known->second].push_back(position);
  }
  Table candidates;
  for (const std::vector<size_t>& group : groups) {
    // A group with even one unused event is kept whole, including its used events.
    if (std::ranges::all_of(group, [&](size_t position) { return used.contains(position); }))
      continue;
    Table positions;
    for (size_t position : group) positions.set(position, true);
    Table item = itemOf(events, group);
    item.set(kFit, m * static_cast<double>(group.size()) + b);
    item.set(kPositions, positions);
    item.set(kAlgorithm, std::string(rule.type) + " by " + rule.name);
    candidates.append(item);
  }
  return candidates;
}

// Hashes the content that identifies an item, so the same content gives the same id on the next
// run. A new photo or user in a group changes it.
std::string idOf(const Table& item) {
  std::string text;
  for (const char* key : {"type", "date", "bookmark"}) text += item[key].textOrEmpty();
  if (item["users"].isTable())
    for (const Value& user : item["users"].table().items())
      text += derefOpt(user, "id").textOrEmpty();
  if (item["photos"].isTable())
    for (const Value& photo : item["photos"].table().items()) text += photo.textOrEmpty();
  text +=
      derefOpt(item, "comment", "id").textOrEmpty() + derefOpt(item, "album", "id").textOrEmpty();
  return HxDigest::digest(text, "MD5").hex;
}

}  // namespace

std::string HxActivity::localDayOf(const std::string& date) {
  // Goes through seconds to get from the date's own time zone to the device's: 23:30 UTC on 6
  // February is already 7 February one hour further east.
  auto seconds = LkDate::differenceInSeconds("2001-01-01T00:00:00.0Z", date);
  return seconds ? LkDate::dateInIso8601Format(*seconds, /*isLocal=*/true) : "";
}

// Since b is always below m, size decides first: two photos added to an album score 20, one new
// asset scores 13.
HxActivity::Coefficients HxActivity::activityCoefficients(std::string_view type) {
  if (type == "new asset in album") return {10, 0};
  if (type == "new favorite") return {10, 1};
  if (type == "new comment") return {10, 2};
  if (type == "new asset") return {10, 3};
  throw Error("Invalid activity type");
}

Table HxActivity::rollUpFavoritesByUserId(const Table& events, const Positions& used,
                                          const DayOf& dayOf) {
  // The prefix keeps one person's likes of your photos apart from the same person's other likes on
  // that day.
  auto keyOf = [](const Table& event) {
    return (event["yourPhotos"].isTrue() ? "your-photo-" : "") + userOf(event);
  };
  return candidatesOf({"new favorite", "byUserId", keyOf}, events, used, dayOf);
}
Table HxActivity::rollUpFavoritesByPhotoId(const Table& events, const Positions& used,
                                           const DayOf& dayOf) {
  // Only the first photo of an event counts for the key.
  auto keyOf = [](const Table& event) { return derefOpt(event, "photos", 1).textOrEmpty(); };
  return candidatesOf({"new favorite", "byPhotoId", keyOf}, events, used, dayOf);
}
Table HxActivity::rollUpAlbumAssetsByUserId(const Table& events, const Positions& used,
                                            const DayOf& dayOf) {
  auto keyOf = [](const Table& event) {
    return derefOpt(event, "album", "id").textOrEmpty() + userOf(event);
  };
  return candidatesOf({"new asset in album", "byUserId", keyOf}, events, used, dayOf);
}
Table HxActivity::rollUpNewAssetsByUserId(const Table& events, const Positions& used,
                                          const DayOf& dayOf) {
  return candidatesOf({"new asset", "byUserId", &userOf}, events, used, dayOf);
}

Table HxActivity::rollUpActivity(const Table& events, const DayOf& dayOf,
                                 std::initializer_list<GroupingFunction> groupings) {
  std::vector<Value> candidates;
  for (GroupingFunction group : groupings) {
    // With nothing marked as used, each grouping sees all events. Their groups can overlap, and
    // the claims below settle that.
    const Table made = group(events, {}, dayOf);
    candidates.insert(candidates.end(), made.items().begin(), made.items().end());
  }

  // Each event goes to the group with the highest score.
  std::ranges::stable_sort(candidates, std::greater(),
                           [](const Value& item) { return item.table()[kFit].number(); });
  std::map<size_t, size_t> claims;  // event's position -> its candidate
  // `emplace` keeps an existing claim, so the sorted order makes the highest score win. On a tie
  // the stable sort prefers the grouping listed first.
  for (size_t i = 0; i < candidates.size(); i++)
    for (auto [position, _] : candidates[i].table()[kPositions].table())
      claims.emplace(static_cast<size_t>(position.number()), i);

  Table items;
  std::set<size_t> emitted;
  std::set<std::string> ids;
  for (size_t position = 1; position <= events.length(); position++) {
    const auto claim = claims.find(position);
    // Later events of an emitted group are skipped. A group that lost all its events is never
    // reached, while an event that no grouping took, such as a comment, becomes an item by itself.
    if (claim != claims.end() && !emitted.insert(claim->second).second) continue;
    Table item =
        (claim == claims.end() ? events[position] : candidates[claim->second]).table().copy();
    for (const char* field : {kFit, kPositions, kAlgorithm}) item.set(field, {});
    const std::string id = idOf(item);
    // Items with equal content have equal ids, so only the first of them stays and ids are unique
    // within the feed.
    if (!ids.insert(id).second) continue;
    item.set("id", id);
    items.append(item);
  }
  return items;
}

}  // namespace talvo
