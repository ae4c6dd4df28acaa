/*
 * Maps catalog data to two live models: the titled tracks of one grouping, and the menu of
 * groupings. For tracks, `tracksOf` walks the collections and `titleOf` picks a title for each,
 * with `eventLabelOf` and `mediumDateOf` to format it. For the menu, `combineB` gathers the
 * grouping that is shown and four availability flags into a `Menu`, and `menuOf` filters the fixed
 * list `kViews` by it. The one piece of mutable state is the variable `current`, which belongs to
 * a menu model and is written by its event `setCurrentGrouping`.
 */
#include "models/TalLibraryTracksModel.h"

#include <cstdio>

#include "catalog/ZuCatCollections.h"
#include "core/HxUnknown.h"
#include "core/LkLogging.h"
#include "models/Combine.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkPrefs.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

std::string mediumDateOf(const std::string& date) {
  int year = 0, month = 0, day = 0;
  // Reading stops at the first mismatch, and fields that were not reached stay 0. "2021-07" fills
  // two fields and is logged, while "2021-07-04T10:00" fills three, because text after the day is
  // ignored.
  if (std::sscanf(date.c_str(), "%4d-%2d-%2d", &year, &month, &day) != 3)
    LkLogging::log("TalLibraryTracksModel")
        .debug("formatDateMedium() failed, the date_str '" + date +
               "' is an incorrect value or format.");
  // A year of 0 means that nothing was read or that the date has no year, so it goes straight to
  // the "Unknown Date" text. An empty result of `politeDate` ends there too.
  std::string text = year > 0 ? LkDate::politeDate(year, month, day) : "";
  return text.empty() ? fromZString("$$$/Dates/Unknown=Unknown Date") : text;
}

/// Returns the title of an event: its name and days. A phone only has room for the name.
Value eventLabelOf(const Table& track) {
  const Value& name = track["eventName"];
  // Both dates are required even on a phone, where neither is shown. Without them the title is
  // absent.
  if (!track["startDate"].isText() || !track["endDate"].isText()) return {};
  if (HxPlatformInfo::current().isiPhone)
    return fromZString("$$$/Tumblevane/TrackLabel/EventNameNoDateNoCount=^1", name);
  const std::string start = mediumDateOf(track["startDate"].toText());
  const std::string end = mediumDateOf(track["endDate"].toText());
  // Compares the stored texts, not the formatted dates, so one day written with two different
  // times counts as a range.
  const bool isOneDay = track["startDate"] == track["endDate"];
  // The flag decides the order. For a name N and days A to B, the label is "N — A - B" with the
  // flag and "A - B — N" without it.
  if (track["eventNameFirst"].isTrue())
    return isOneDay ? fromZString("$$$/Tumblevane/EventTrackLabel/SingleDayNoCount=^1 ^U+2014 ^2",
                                  name, start)
                    : fromZString("$$$/Tumblevane/EventTrackLabel/RangeNoCount=^1 ^U+2014 ^2 - ^3",
                                  name, start, end);
  return isOneDay ? fromZString("$$$/Tumblevane/DateTrackLabel/SingleDayNoCount=^1 ^U+2014 ^2",
                                start, name)
                  : fromZString("$$$/Tumblevane/DateTrackLabel/RangeNoCount=^1 - ^2 ^U+2014 ^3",
                                start, end, name);
}

Value titleOf(const Table& track) {
  // The order matters: an event name wins over a display date, and that over a plain name. An
  // event without dates keeps an absent title and doesn't fall through to `displayDate`.
  if (track["eventName"].isText()) return eventLabelOf(track);
  if (track["displayDate"].isText()) return mediumDateOf(track["displayDate"].toText());
  return track["name"].isText() ? track["name"] : Value("");
}

Value tracksOf(const Value& info) {
  // Absent means "not known yet", which differs from the empty list of a library without tracks.
  if (!info.isTable() || !info.table()["collections"].isTable()) return {};
  const Table collections = info.table()["collections"].table();
  // An empty list that is flagged as unknown still counts as not known. If there are collections,
  // they are shown despite the flag.
  if (collections.empty() && info.table()["isUnknown"].isTrue()) return {};
  Table tracks;
  for (const Value& collection : collections.items()) {
    const Table track = collection.table();
    tracks.append(Table{
        {"id", track["id"]}, {"displayTitle", titleOf(track)}, {"eventName", track["eventName"]}});
  }
  return tracks;
}

// Turns the marker for an unknown value into an absent one, so that a count is either a real
// number or not there.
Value orAbsent(const Value& value) { return HxUnknown::isUnknown(value) ? Value() : value; }

/// The view that is shown now, and whether the optional views have any photos.
struct Menu {
  Value current;
  bool keywords, people, places, uploadStatus;
};
struct View {
  const char* grouping;
  const char* text;
  /// The field that says whether the view is in the menu. Null for views that always are.
  bool Menu::*isThere = nullptr;
};
// The order here is the order in the menu. The `grouping` texts are also the ones that
// `setCurrentGrouping` accepts, so a new view needs an entry here for both.
constexpr View kViews[] = {
    {"date", "$$$/Library/Tracks/SortMenu/date=Dates"},
    {"events", "$$$/Library/Tracks/SortMenu/events=Events"},
    {"addedBy", "$$$/Library/Tracks/SortMenu/addedBy=Added By"},
    {"keywords", "$$$/Library/Tracks/SortMenu/keywords=Tags", &Menu::keywords},
    {"people", "$$$/Library/Tracks/SortMenu/people=People", &Menu::people},
    {"places", "$$$/Library/Tracks/SortMenu/places=Places", &Menu::places},
    {"zuUploadStatus", "$$$/Library/Tracks/SortMenu/uploadStatus=Upload Status",
     &Menu::uploadStatus}};

Table menuOf(const Menu& now) {
  Table menu;
  // One of three conditions is enough: no flag, a flag that is true, or being the current view.
  // With "people" current and no people found, People stays in the menu, so the user's own view
  // doesn't vanish from it.
  for (const View& view : kViews)
    if (!view.isThere || now.*view.isThere || now.current == view.grouping)
      menu.append(Table{{"text", fromZString(view.text)}, {"grouping", view.grouping}});
  return menu;
}

}  // namespace

Ref<HxModel> TalLibraryTracksModel::tracksArrayModel(const Ref<Catalog>& catalog,
                                                     const std::string& grouping,
                                                     const PhotoScope& scope) {
  auto model = make<HxModel>(
      ZuCatCollections::rootCollectionInfoB(*catalog, grouping, scope)->closingMapB(&tracksOf));
  model->onOpen("photoCounts", "the numbers of photos in these tracks and in the library", [=] {
    // `filteredCount` depends on the grouping and the scope, `totalCount` on the whole catalog.
    // The lambda copies what it needs, since it runs when the host opens this part, after the
    // function has returned.
    return LkReactive::tableB(Table{
        {"filteredCount",
         ZuCatCollections::rootCollectionCountB(*catalog, grouping, scope)->closingMapB(&orAbsent)},
        {"totalCount", ZuCatCollections::getAssetCountB(*catalog)->closingMapB(&orAbsent)}});
  });
  model->onOpen("availableViewOptions", "lists the possible groupings",
                [catalog] { return viewMenuOptionsAvailability(catalog); });
  return model;
}

Ref<HxModel> TalLibraryTracksModel::viewMenuOptionsAvailability(const Ref<Catalog>& catalog) {
  // Copies of this variable share one value: the combined menu reads it, and the event below
  // writes it through its own copy.
  const Variable<std::optional<std::string>> current;
  auto hasAnyB = [&](const char* grouping) {
    return ZuCatCollections::rootCollectionHasAnyItemsB(*catalog, grouping);
  };
  auto model = make<HxModel>(
      combineB(&menuOf, {{&Menu::current, current},
                         {&Menu::keywords, hasAnyB("keywords")},
                         {&Menu::people, hasAnyB("people")},
                         {&Menu::places, hasAnyB("places")},
                         {&Menu::uploadStatus, LkPrefs::prefB("debug_showMenuHasUploadStatus")}}));
  model->onEvent(
      "setCurrentGrouping(grouping)",
      "tells Talvo which grouping is shown, so that the list has it",
      [current](std::optional<std::string> grouping) {
        // Any text with "event" in it, in upper or lower case, becomes "events"; for example
        // "EventsByName". This has to come before the check below, which would reject such a text.
        if (grouping && LkStringUtils::lower(*grouping).find("event") != std::string::npos)
          grouping = "events";
        // Throws before anything is set, so an unknown grouping leaves the earlier one in place.
        // An absent grouping passes and means that no view is current.
        if (grouping && std::ranges::none_of(
                            kViews, [&](const View& view) { return view.grouping == *grouping; }))
          throw Error("setCurrentGrouping unknown grouping");
        current.set(grouping);
      });
  return model;
}

}  // namespace talvo
