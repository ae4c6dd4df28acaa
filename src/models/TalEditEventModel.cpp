#include "models/TalEditEventModel.h"

#include <cstdio>

#include "bridge/PendingErrors.h"
#include "catalog/ZuCatCollections.h"
#include "catalog/ZuCatDateCorrection.h"
#include "catalog/ZuCatEvents.h"
#include "catalog/ZuCatPhotoInfo.h"
#include "documents/AssetFields.h"
#include "reactive/ChangeQueue.h"
#include "reactive/LkReactivePromiseBridge.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"
#include "util/LkStringUtils.h"

namespace talvo {

namespace {

using HxZString::fromZString;

/// Returns the photo's capture date, such as "2012-03-03T09:12:34". Absent if the photo has none.
Value captureDateOf(const Value& info) {
  const Table photo = info.tableOrEmpty();
  const auto date = AssetFields::captureDate.in(photo);
  return date ? Value(LkDate::splitIso8601DateUptoSeconds(*date).first) : Value();
}

int yearOf(const Value& date) {
  int year = 0;
  std::sscanf(date.toText().c_str(), "%4d-", &year);
  return year;
}

Value dateTextOf(const Value& date) {
  if (!date.isText()) return {};
  std::string text = yearOf(date) > 0
                         ? LkDate::politeDateFromTimestamp(date.text(), LkDate::DateStyle::kFull,
                                                           LkDate::DateStyle::kNone)
                         : "";
  return text.empty() ? fromZString("$$$/Tumblevane/AdjustDateTime/UnknownDate=Unknown Date")
                      : text;
}

Value timeTextOf(const Value& date) {
  if (!date.isText()) return {};
  std::string text = yearOf(date) > 0
                         ? LkDate::politeDateFromTimestamp(date.text(), LkDate::DateStyle::kNone,
                                                           LkDate::DateStyle::kShort)
                         : "";
  return text.empty() ? fromZString("$$$/Tumblevane/AdjustDateTime/UnknownTime=Unknown Time")
                      : text;
}

/// Returns a text that describes the change, such as "All items in the track will be adjusted by
/// about -2 days".
Value shiftOf(const Value& from, const Value& to) {
  if (!from.isText() || !to.isText()) return {};
  auto difference = LkDate::localizedDiffInAllComponents(from.text(), to.text());
  if (!difference) return {};
  struct Unit {
    int LkDate::Difference::*count;
    const char *one, *several, *oneLess, *severalLess;
  };
  constexpr Unit kUnits[] = {
      {&LkDate::Difference::years,
       "$$$/AdjustDate/YearMore=All items in the track will be adjusted by about +1 year",
       "$$$/AdjustDate/YearsMore=All items in the track will be adjusted by about +^1 years",
       "$$$/AdjustDate/YearLess=All items in the track will be adjusted by about -1 year",
       "$$$/AdjustDate/YearsLess=All items in the track will be adjusted by about -^1 years"},
      {&LkDate::Difference::months,
       "$$$/AdjustDate/MonthMore=All items in the track will be adjusted by about +1 month",
       "$$$/AdjustDate/MonthsMore=All items in the track will be adjusted by about +^1 months",
       "$$$/AdjustDate/MonthLess=All items in the track will be adjusted by about -1 month",
       "$$$/AdjustDate/MonthsLess=All items in the track will be adjusted by about -^1 months"},
      {&LkDate::Difference::days,
       "$$$/AdjustDate/DayMore=All items in the track will be adjusted by about +1 day",
       "$$$/AdjustDate/DaysMore=All items in the track will be adjusted by about +^1 days",
       "$$$/AdjustDate/DayLess=All items in the track will be adjusted by about -1 day",
       "$$$/AdjustDate/DaysLess=All items in the track will be adjusted by about -^1 days"},
      {&LkDate::Difference::hours,
       "$$$/AdjustDate/HourMore=All items in the track will be adjusted by about +1 hour",
       "$$$/AdjustDate/HoursMore=All items in the track will be adjusted by about +^1 hours",
       "$$$/AdjustDate/HourLess=All items in the track will be adjusted by about -1 hour",
       "$$$/AdjustDate/HoursLess=All items in the track will be adjusted by about -^1 hours"},
      {&LkDate::Difference::minutes,
       "$$$/AdjustDate/MinuteMore=All items in the track will be adjusted by about +1 minute",
       "$$$/AdjustDate/MinutesMore=All items in the track will be adjusted by about +^1 minutes",
       "$$$/AdjustDate/MinuteLess=All items in the track will be adjusted by about -1 minute",
       "$$$/AdjustDate/MinutesLess=All items in the track will be adjusted by about -^1 minutes"}};
  for (const Unit& unit : kUnits) {
    const int count = (*difference).*unit.count;
    if (count == 0) continue;
    if (count == 1) return fromZString(difference->isEarlier ? unit.oneLess : unit.one);
    return fromZString(difference->isEarlier ? unit.severalLess : unit.several, count);
  }
  return "";
}

/// The names of events near the track. Absent until they are known.
Behavior<Table> nearbyEventNamesB(Catalog& catalog, const std::string& trackId) {
  return ZuCatEvents::nearbyEventsP(catalog, trackId)->untilResolvedB({Value()});
}

/// The dates on the sheet: the photo's capture date, and the date that the user chooses.
struct Dates {
  explicit Dates(const Behavior<std::optional<Table>>& photo)
      : captured(photo->mapB(&captureDateOf)) {}
  /// The chosen date; the capture date until the user has chosen one.
  Behavior<std::optional<std::string>> shownB() const {
    return Behavior<std::optional<std::string>>(
        LkReactive::callB(
            [](const Value& own, const Value& old) { return own.isText() ? own : old; },
            {chosen, captured}));
  }
  const Behavior<std::optional<std::string>> captured;
  const Variable<std::optional<std::string>> chosen;
};

void addDateChangedEvent(HxModel& model, const Dates& dates) {
  model.onEvent("dateChanged(date)",
                "previews a date, such as \"2026-06-12T09:30:00\", without setting it",
                [dates](const std::string& date) { dates.chosen.set(date); });
}

template <class P>
auto reportingErrors(const P& change, const std::string& title, const std::string& message) {
  return change->observeP(TalErrors::postOnError({.title = title, .message = message}));
}

std::string dateErrorTitle() {
  return fromZString("$$$/Tumblevane/AdjustDate/ErrorTitle=Error Setting Date and Time");
}

Running<Table> photosOfTrackP(Catalog& catalog, std::string trackId, std::string grouping) {
  const Table track = co_await ZuCatCollections::collectionInfoP(catalog, grouping, trackId);
  Table ids;
  for (const Value& photo : track["photos"].tableOrEmpty().items()) ids.append(photo.table()["id"]);
  if (ids.empty()) co_return Outcome::error("The track has no photos");
  co_return ids;
}

/// The photo's document. Has no value without an id.
Behavior<std::optional<Table>> photoB(Catalog& catalog, const Value& id) {
  return ZuCatPhotoInfo::photoInfoB(catalog, id.isText() ? id.text() : "");
}
Running<void> nameEventP(Catalog& catalog, Promise<Table> photoIds, std::string name) {
  const Table ids = co_await photoIds;
  co_await (name.empty() ? ZuCatEvents::removeEventFromPhotosP(catalog, ids)
                         : ZuCatEvents::renameEventP(catalog, name, ids));
}

/// Sets the capture date of the first photo to `date`, and moves the dates of all others by the
/// same difference.
Running<void> moveTrackP(Catalog& catalog, Promise<Table> photoIds, std::string date) {
  const Table ids = co_await photoIds;
  const Table first = co_await ZuCatPhotoInfo::photoInfoP(catalog, ids[1].text());
  co_await ZuCatDateCorrection::correctCaptureDateForTrackP(
      catalog, ids, captureDateOf(first).textOrEmpty(), date);
}

}  // namespace

Ref<HxModel> TalEditEventModel::trackEditModel(const Ref<Catalog>& catalog,
                                               const std::string& trackId,
                                               const std::string& grouping) {
  // Finds the photos now, because the track gets another id when its date or event changes.
  const Promise<Table> photoIds = photosOfTrackP(*catalog, trackId, grouping);
  const Behavior<std::optional<Table>> first =
      LkReactivePromiseBridge::promiseToBehavior(photoIds)->skipErrorsB()->closingMapSwitchB(
          [catalog](const Value& ids) { return photoB(*catalog, ids.tableOrEmpty()[1]); });
  const Dates dates(first);

  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"eventName", ZuCatCollections::collectionInfoB(*catalog, grouping, trackId)
                              ->closingMapB([](const Table& track) { return track["eventName"]; })},
            {"nearbyEventNames", nearbyEventNamesB(*catalog, trackId)},
            {"captureDate", dates.captured},
            {"relativeDateTitle", LkReactive::callB(&shiftOf, {dates.captured, dates.shownB()})},
            {"dateText", dates.shownB()->mapB(&dateTextOf)},
            {"timeText", dates.shownB()->mapB(&timeTextOf)}}));
  model->addCloseAction([first] { first->close(); });
  addDateChangedEvent(*model, dates);
  model->onEvent(
      "setEventName(name)", "sets the event name of all these photos; an empty name removes it",
      [=](const std::optional<std::string>& text) {
        const std::string name = LkStringUtils::trim(text.value_or(""));
        const Running<void> named = nameEventP(*catalog, photoIds, name);
        if (name.empty())
          return reportingErrors(
              named, fromZString("$$$/Tumblevane/RemoveEvent/ErrorTitle=Error Removing Event"),
              fromZString(
                  "$$$/Tumblevane/RemoveEvent/ErrorMessage=There was an error while trying to remove the event."));
        return reportingErrors(
            named, fromZString("$$$/Tumblevane/RenameEvent/ErrorTitle=Error Renaming Event"),
            fromZString(
                "$$$/Tumblevane/RenameEvent/ErrorMessage=There was an error while trying to rename the event."));
      });
  // Changes run one after another, since each starts from the date that the previous one has set.
  auto moves = std::make_shared<ChangeQueue>();
  model->onEvent(
      "setDate(date)", "sets the date of the first photo, and moves the others by the same time",
      [=](std::string date) {
        return moves->addP([=] {
          return reportingErrors(
              moveTrackP(*catalog, photoIds, date), dateErrorTitle(),
              fromZString(
                  "$$$/Tumblevane/AdjustDate/ErrorMessageTrack=There was an error adjusting the date and time on these photos."));
        });
      });
  return model;
}

Ref<HxModel> TalEditEventModel::trackSplitModel(const Ref<Catalog>& catalog, const Table& assetIds,
                                                const std::string& trackId) {
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"nearbyEventNames", nearbyEventNamesB(*catalog, trackId)},
            {"captureDate", photoB(*catalog, assetIds[1])->closingMapB(&captureDateOf)},
            {"includeDateEdit", false}}));
  model->onEvent(
      "setEventName(name)", "puts the photos into this event; an empty name removes their event",
      [=](const std::optional<std::string>& text) {
        const std::string name = LkStringUtils::trim(text.value_or(""));
        return reportingErrors(
            name.empty() ? ZuCatEvents::removeEventFromPhotosP(*catalog, assetIds)
                         : ZuCatEvents::attachEventToPhotosP(*catalog, assetIds, name),
            fromZString("$$$/Tumblevane/AddEvent/ErrorTitle=Error Naming Event"),
            fromZString(
                "$$$/Tumblevane/AddEvent/ErrorMessage=There was an error while trying to name the event."));
      });
  return model;
}

Ref<HxModel> TalEditEventModel::assetDateEditModel(const Ref<Catalog>& catalog,
                                                   const std::string& assetId) {
  const Behavior<std::optional<Table>> document = ZuCatPhotoInfo::photoInfoB(*catalog, assetId);
  const Dates dates(document);
  auto model =
      make<HxModel>(LkReactive::tableB(Table{{"captureDate", dates.captured},
                                             {"dateText", dates.shownB()->mapB(&dateTextOf)},
                                             {"timeText", dates.shownB()->mapB(&timeTextOf)},
                                             {"includeNameEdit", false}}));
  model->addCloseAction([document] { document->close(); });
  addDateChangedEvent(*model, dates);
  model->onEvent("setDate(date)", "sets the photo's date", [=](std::string_view date) {
    return reportingErrors(
        ZuCatDateCorrection::correctCaptureDateP(*catalog, Table::list({assetId}), date),
        dateErrorTitle(),
        fromZString(
            "$$$/Tumblevane/AdjustDate/ErrorMessageSingle=There was an error adjusting the date and time on this photo."));
  });
  return model;
}

}  // namespace talvo
