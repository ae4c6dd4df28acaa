/*
 * Compares a stamp with the current time and turns the difference into a translated phrase. The
 * two public functions differ only in the Style they pass to `relative`, which tests the age
 * against rising limits and so chooses a fixed text, a rounded count or, through `dated`, the
 * calendar date. Nothing is kept between calls, but the clock is read anew, so the same stamp
 * gives other texts as time passes.
 */
#include "models/TalRelativeDates.h"

#include <cmath>

#include "core/Table.h"
#include "runtime/HxZString.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

using HxZString::fromZString;
using TalRelativeDates::Older;

// Months and years have fixed lengths here, so twelve months (360 days) are shorter than a year
// (365 days).
constexpr double kMinute = 60, kHour = 60 * kMinute, kDay = 24 * kHour, kMonth = 30 * kDay,
                 kYear = 365 * kDay;

struct Unit {
  double seconds;
  const char* one;  // null if the style doesn't use this unit
  const char* several;
};
struct Style {
  const char* future;
  const char* justNow;
  Unit second, minute, hour, day, month, year;
  const char* months[12];
};

// Without singular texts, a count of 1 goes through `several` too: 61 seconds give "1m".
constexpr Style kShort = {
    "$$$/RelativeDate/Short/Future=not yet",
    "$$$/RelativeDate/Short/JustNow=just now",
    {1, nullptr, "$$$/RelativeDate/Short/Seconds=^1s"},
    {kMinute, nullptr, "$$$/RelativeDate/Short/Minutes=^1m"},
    {kHour, nullptr, "$$$/RelativeDate/Short/Hours=^1h"},
    {kDay, nullptr, "$$$/RelativeDate/Short/Days=^1d"},
    {kMonth, nullptr, "$$$/RelativeDate/Short/Months=^1mo"},
    {kYear, nullptr, "$$$/RelativeDate/Short/Years=^1yr"},
    {"$$$/RelativeDate/Short/Month/01=Jan", "$$$/RelativeDate/Short/Month/02=Feb",
     "$$$/RelativeDate/Short/Month/03=Mar", "$$$/RelativeDate/Short/Month/04=Apr",
     "$$$/RelativeDate/Short/Month/05=May", "$$$/RelativeDate/Short/Month/06=Jun",
     "$$$/RelativeDate/Short/Month/07=Jul", "$$$/RelativeDate/Short/Month/08=Aug",
     "$$$/RelativeDate/Short/Month/09=Sep", "$$$/RelativeDate/Short/Month/10=Oct",
     "$$$/RelativeDate/Short/Month/11=Nov", "$$$/RelativeDate/Short/Month/12=Dec"}};

constexpr Style kLong = {
    "$$$/RelativeDate/Long/Future=not yet",
    "$$$/RelativeDate/Long/JustNow=just now",
    {1, "$$$/RelativeDate/Long/1Second=1 second ago",
     "$$$/RelativeDate/Long/Seconds=^1 seconds ago"},
    {kMinute, "$$$/RelativeDate/Long/1Minute=1 minute ago",
     "$$$/RelativeDate/Long/Minutes=^1 minutes ago"},
    {kHour, "$$$/RelativeDate/Long/1Hour=1 hour ago", "$$$/RelativeDate/Long/Hours=^1 hours ago"},
    {kDay, "$$$/RelativeDate/Long/1Day=1 day ago", "$$$/RelativeDate/Long/Days=^1 days ago"},
    {kMonth, "$$$/RelativeDate/Long/1Month=1 month ago",
     "$$$/RelativeDate/Long/Months=^1 months ago"},
    {kYear, "$$$/RelativeDate/Long/1Year=1 year ago", "$$$/RelativeDate/Long/Years=^1 years ago"},
    {"$$$/RelativeDate/Long/Month/01=January", "$$$/RelativeDate/Long/Month/02=February",
     "$$$/RelativeDate/Long/Month/03=March", "$$$/RelativeDate/Long/Month/04=April",
     "$$$/RelativeDate/Long/Month/05=May", "$$$/RelativeDate/Long/Month/06=June",
     "$$$/RelativeDate/Long/Month/07=July", "$$$/RelativeDate/Long/Month/08=August",
     "$$$/RelativeDate/Long/Month/09=September", "$$$/RelativeDate/Long/Month/10=October",
     "$$$/RelativeDate/Long/Month/11=November", "$$$/RelativeDate/Long/Month/12=December"}};

/// `day` is a date such as "2012-05-02T08:07:06Z".
std::string dated(std::string_view day, double age, const Style& style) {
  // The two digits of "2012-05-02" give 0 * 10 + 5 = 5, and so months[4], May. They must form a
  // number from 1 to 12, or the index leaves the array.
  const int month = (day[5] - '0') * 10 + day[6] - '0';
  Table text{{1, "$$$/RelativeDate/MonthDay={month} {day}"},
             {"month", fromZString(style.months[month - 1])},
             {"day", day.substr(8, 2)}};
  // The age decides, not the calendar year: in January, a date from last November still has no
  // year. Key 1 holds the template, so this replaces the shorter one.
  if (age >= kYear) {
    text.set(1, "$$$/RelativeDate/MonthDayYear={month} {day}, {year}");
    text.set("year", day.substr(0, 4));
  }
  return fromZString(text);
}

std::string relative(std::string_view stamp, Older older, const Style& style) {
  const auto age = LkDate::differenceInSeconds(stamp, LkDate::timeInIso8601Format());
  // Without a difference there is no age to describe, so the text is empty.
  if (!age) return "";
  auto counted = [&](const Unit& unit) {
    // Rounds to the nearest whole number: 90 seconds are 1.5 minutes and count as 2.
    const double count = std::floor(*age / unit.seconds + 0.5);
    return count <= 1 && unit.one ? fromZString(unit.one) : fromZString(unit.several, count);
  };
  constexpr double kJustNow = 5;
  if (*age < 0) return fromZString(style.future);
  if (*age < kJustNow) return fromZString(style.justNow);
  if (*age < kMinute) return counted(style.second);
  // From 55 minutes on, 3300 / 3600 = 0.92 already rounds to one hour.
  if (*age < 55 * kMinute) return counted(style.minute);
  if (*age < kDay) return counted(style.hour);
  if (*age < kMonth) return counted(style.day);
  if (older == Older::dated) return dated(stamp, *age, style);
  // The limit is 360 days: 359 / 30 rounds to 12 months, and 360 / 365 rounds to 1 year.
  return counted(*age < 12 * kMonth ? style.month : style.year);
}

}  // namespace

std::string TalRelativeDates::shortDate(std::string_view stamp, Older older) {
  return relative(stamp, older, kShort);
}

std::string TalRelativeDates::longDate(std::string_view stamp, Older older) {
  return relative(stamp, older, kLong);
}

}  // namespace talvo
