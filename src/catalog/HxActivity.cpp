#include "catalog/HxActivity.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "core/LkTableUtils.h"
#include "util/HxDigest.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

std::string textAt(const Value& value) { return value.isText() ? std::string(value.text()) : ""; }

/// One way of folding: events of a type that share a key.
struct Way {
  const char* type;
  int rank;  // between groups of the same size
  std::string (*keyOf)(const Table& event);
};

std::string userOf(const Table& event) { return textAt(derefOpt(event, "users", 1, "id")); }

constexpr Way kWays[] = {
    {"new favorite", 1,
     [](const Table& event) {
       return (event["yourPhotos"].isTrue() ? "your-photo-" : "") + userOf(event);
     }},
    {"new favorite", 1, [](const Table& event) { return textAt(derefOpt(event, "photos", 1)); }},
    {"new asset in album", 0,
     [](const Table& event) { return textAt(derefOpt(event, "album", "id")) + userOf(event); }},
    {"new asset", 3, [](const Table& event) { return userOf(event); }},
};

struct Group {
  int rank;
  std::vector<size_t> events;
  bool isEmitted = false;
  size_t fit() const { return events.size() * 10 + static_cast<size_t>(rank); }
};

/// Adds what isn't there yet: by their ids, or by themselves.
void merge(Table& list, const Value& more) {
  if (!more.isTable()) return;
  auto idOf = [](const Value& element) {
    return element.isTable() ? element.table()["id"] : element;
  };
  for (const Value& element : more.table().items())
    if (!std::ranges::any_of(list.items(),
                             [&](const Value& known) { return idOf(known) == idOf(element); }))
      list.append(element);
}

Table byName(const Table& users) {
  std::vector<Value> sorted(users.items().begin(), users.items().end());
  std::ranges::stable_sort(sorted, [](const Value& a, const Value& b) {
    for (const char* key : {"first_name", "last_name"}) {
      int order = LkStringUtils::localizedStandardStringCompare(textAt(derefOpt(a, key)),
                                                                textAt(derefOpt(b, key)));
      if (order != 0) return order < 0;
    }
    return textAt(derefOpt(a, "id")) < textAt(derefOpt(b, "id"));
  });
  return Table::list(Args(sorted.data(), sorted.size()));
}

/// The latest event of a group, with the people and photos of all.
Table itemOf(const Table& events, const Group& group) {
  Table item = events[group.events[0] + 1].table().copy();
  Table users, photos;
  for (size_t place : group.events) {
    const Table event = events[place + 1].table();
    merge(users, event["users"]);
    merge(photos, event["photos"]);
    for (auto [key, value] : event)
      if (item[key].isAbsent()) item.set(key, value);
  }
  item.set("users", byName(users));
  item.set("photos", photos);
  return item;
}

std::string idOf(const Table& item) {
  std::string text;
  for (const char* key : {"type", "date", "bookmark"}) text += textAt(item[key]);
  if (item["users"].isTable())
    for (const Value& user : item["users"].table().items()) text += textAt(derefOpt(user, "id"));
  if (item["photos"].isTable())
    for (const Value& photo : item["photos"].table().items()) text += textAt(photo);
  text += textAt(derefOpt(item, "comment", "id")) + textAt(derefOpt(item, "album", "id"));
  return HxDigest::digest(text, "MD5").hex;
}

}  // namespace

std::string HxActivity::localDayOf(const std::string& date) {
  auto seconds = LkDate::differenceInSeconds("2001-01-01T00:00:00.0Z", date);
  return seconds ? LkDate::dateInIso8601Format(*seconds, /*isLocal=*/true) : "";
}

Table HxActivity::rollUpActivity(const Table& events, const DayOf& dayOf) {
  std::vector<std::string> days;
  for (const Value& event : events.items()) days.push_back(dayOf(textAt(event.table()["date"])));

  std::vector<Group> groups;
  for (const Way& way : kWays) {
    std::map<std::string, size_t> byKey;
    for (size_t place = 0; place < events.length(); place++) {
      const Table event = events[place + 1].table();
      if (event["type"] != way.type) continue;
      auto [known, isNew] = byKey.emplace(way.keyOf(event) + "\n" + days[place], groups.size());
      if (isNew) groups.push_back({way.rank, {}});
      groups[known->second].events.push_back(place);
    }
  }

  // The largest choose first.
  std::vector<Group*> bySize;
  for (Group& group : groups) bySize.push_back(&group);
  std::ranges::stable_sort(bySize, std::greater(), [](Group* group) { return group->fit(); });
  std::vector<Group*> claimedBy(events.length());
  for (Group* group : bySize)
    for (size_t place : group->events)
      if (!claimedBy[place]) claimedBy[place] = group;

  Table items;
  std::set<std::string> ids;
  for (size_t place = 0; place < events.length(); place++) {
    Group* group = claimedBy[place];
    if (group && std::exchange(group->isEmitted, true)) continue;
    Table item = group ? itemOf(events, *group) : events[place + 1].table().copy();
    const std::string id = idOf(item);
    if (!ids.insert(id).second) continue;
    item.set("id", id);
    items.append(item);
  }
  return items;
}

}  // namespace talvo
