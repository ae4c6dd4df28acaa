/*
 * Converts between times, ISO 8601 stamps and dates in the user's language. A time is a number of
 * seconds since the start of 2001 in UTC; it is checked, rounded to a second or millisecond,
 * shifted to the wanted zone and then printed. In the other direction, stamps are split into
 * numbers, checked against the calendar and compared or moved as clock times. Formats and recently
 * shown dates are cached in a state that belongs to the current universe.
 */
#include "util/LkDate.h"

#include <array>
#include <charconv>
#include <cmath>
#include <map>

#include "core/Format.h"
#include "core/HxTimer.h"
#include "core/Universe.h"
#include "platform/HxLocalizationUtils.h"
#include "platform/TimeZone.h"

namespace talvo::LkDate {

using namespace std::chrono;
using std::optional;
using std::string;
using std::string_view;

namespace {

// Numbers from callers count from here, whereas `readMoment` counts from 1970. The two must not be
// mixed; only differences between results of `readMoment` are used.
constexpr sys_seconds kTimeZero = sys_days(2001y / January / 1);

struct State final : ModuleState {
  // The locale is read once, when the state is created, so the cached formats and texts all belong
  // to the same locale.
  explicit State(Universe& universe)
      : localeId(universe.process().platform<HxLocalizationUtils>().getLocaleId()) {}
  string localeId;
  // Filled by `politeText`, with one format for each pair of date and time style.
  std::map<std::pair<DateStyle, DateStyle>, Icu::DateFormat> formats;
  /// Lists show the same few dates again and again. (LkMemoryCache isn't used, since it would keep
  /// each text until it is removed.)
  std::map<DateStyle, std::map<local_seconds, string>> politeDates;
};

constexpr size_t kMostPoliteDates = 100;  // of each style

const TimeZone& localZone() { return Universe::current().process().platform<TimeZone>(); }

// Converting a time to what a clock shows.

double checkedTime(optional<double> time) {
  // Without a time, the current one is used.
  double value = time ? *time : timeNow();
  // The negated comparison also refuses NaN, for which a plain `>=` would be false. The limit
  // keeps the later conversions to 64-bit integers in range, even in milliseconds.
  if (!(std::abs(value) < 1e12))
    throw Error(formatText("LkDate: no calendar has the time %g", value));
  return value;
}

// Rounds down, also before 2001: -0.5 becomes -1, which is 23:59:59 on the last day of 2000.
sys_seconds wholeSecondOf(optional<double> time) {
  return kTimeZero + seconds(static_cast<int64_t>(std::floor(checkedTime(time))));
}

sys_time<milliseconds> nearestMillisecondTo(optional<double> time) {
  return kTimeZero + milliseconds(std::llround(checkedTime(time) * 1000));
}

template <class Unit>
local_time<Unit> shownAt(sys_time<Unit> time, bool isLocal) {
  // The offset is the one in force at that time, not today's, so dates in summer and winter each
  // get their own.
  seconds offset = isLocal ? localZone().offsetAt(floor<seconds>(time)) : 0s;
  return local_time<Unit>(time.time_since_epoch() + offset);
}

// Converting that to text.

string dateText(local_days date) {
  year_month_day parts(date);
  auto year = static_cast<int>(parts.year());
  // A stamp has exactly four digits for the year, so other years raise an Error.
  if (year < 0 || year > 9999) throw Error(formatText("LkDate: a date of the year %d", year));
  return formatText("%04d-%02d-%02d", year, static_cast<unsigned>(parts.month()),
                    static_cast<unsigned>(parts.day()));
}

// The unit decides about the fraction: seconds give "2001-01-01T00:00:00", milliseconds add
// ".000". The caller appends the zone.
template <class Unit>
string stampText(local_time<Unit> time) {
  // Rounding down to the day keeps the time of day positive for dates before 1970 too.
  auto date = floor<days>(time);
  hh_mm_ss clock(time - date);
  string text = dateText(date) + formatText("T%02d:%02d:%02d", clock.hours().count(),
                                            clock.minutes().count(), clock.seconds().count());
  if constexpr (std::same_as<Unit, milliseconds>)
    text += formatText(".%03d", clock.subseconds().count());
  return text;
}

// Converting text to a time.

/// Returns the first six numbers in a text that has the structure of a stamp.
optional<std::array<unsigned, 6>> findNumbers(string_view text) {
  constexpr string_view kDigits = "0123456789";
  // The separator before number i is at i - 1. The numbers themselves may have any count of
  // digits, so "2014-3-5T1:02:03" is found as well.
  constexpr string_view kBetween = "--T::";
  const char* end = text.data() + text.size();
  for (size_t start = 0; (start = text.find_first_of(kDigits, start)) != text.npos;) {
    std::array<unsigned, 6> numbers;
    const char* at = text.data() + start;
    for (size_t i = 0; i < numbers.size(); i++) {
      // Checks for the end before reading, and steps over the separator if it matches.
      if (i > 0 && (at == end || *at++ != kBetween[i - 1])) break;
      auto [next, error] = std::from_chars(at, end, numbers[i]);
      // Fails if no digit follows or if the number is too large for `unsigned`.
      if (error != std::errc()) break;
      if (i + 1 == numbers.size()) return numbers;
      at = next;
    }
    // Continues after the digits where this attempt began, not where it failed. In
    // "1-2014-03-05T10:20:30", the attempt at 1 fails at the third separator, and the next one
    // starts at 2014.
    start = std::min(text.find_first_not_of(kDigits, start), text.size());
  }
  return std::nullopt;
}

optional<local_seconds> clockOf(const std::array<unsigned, 6>& numbers) {
  auto [y, m, d, hour, minute, second] = numbers;
  // These ranges are checked before the calendar types are built, since month and day can't hold
  // arbitrary numbers. Second 60 is allowed for leap seconds and runs over into the next minute.
  if (y > 9999 || m > 12 || d > 31 || hour > 23 || minute > 59 || second > 60) return std::nullopt;
  year_month_day date = year(static_cast<int>(y)) / month(m) / day(d);
  // Refuses days that the month doesn't have, such as 30 February.
  if (!date.ok()) return std::nullopt;
  return local_days(date) + hours(hour) + minutes(minute) + seconds(second);
}

/// Returns the date and time in a stamp, without the fraction and the time zone.
optional<local_seconds> readClock(string_view stamp) {
  string_view digits = stamp.substr(0, 19);
  // Also refuses stamps that are too short, since `isLike` compares the lengths.
  if (!isLike(digits, "0000-00-00T00:00:00")) return std::nullopt;
  // The layout was just checked, so the six numbers are certainly found; `clockOf` may still
  // refuse their values.
  return clockOf(*findNumbers(digits));
}

/// Reads the offset from UTC, such as "Z", "+01:00", "+0100" or "+01". An empty text means UTC.
optional<seconds> readOffset(string_view zone) {
  if (zone.empty() || zone == "Z") return 0s;
  string digits(zone.substr(1));
  // The short forms are brought to four digits first: "+01" and "+01:00" both become "0100".
  if (isLike(digits, "00")) digits += "00";
  if (isLike(digits, "00:00")) digits.erase(2, 1);
  if ((zone[0] != '+' && zone[0] != '-') || !isLike(digits, "0000")) return std::nullopt;
  int number = std::stoi(digits);
  // For example, "+05:30" gives 530, which is split into 5 hours and 30 minutes.
  auto offset = hours(number / 100) + minutes(number % 100);
  return zone[0] == '+' ? offset : -offset;
}

/// Returns the time of a stamp in seconds since 1970.
optional<double> readMoment(string_view stamp) {
  auto clock = readClock(stamp);
  if (!clock) return std::nullopt;
  string_view rest = stamp.substr(19);
  double fraction = 0;
  if (rest.starts_with('.')) {
    size_t end = std::min(rest.find_first_not_of("0123456789", 1), rest.size());
    // The range begins with the dot, so ".25" is read as 0.25. It ends after the digits, and if
    // there are none, the fraction stays 0.
    std::from_chars(rest.data(), rest.data() + end, fraction);
    rest.remove_prefix(end);
  }
  auto offset = readOffset(rest);
  if (!offset) return std::nullopt;
  // Subtracting the offset leads to UTC: 12:00 at +01:00 is 11:00.
  return static_cast<double>((clock->time_since_epoch() - *offset).count()) + fraction;
}

local_seconds sameDayMonthsLater(local_seconds time, int count) {
  auto day = floor<days>(time);
  year_month_day date = year_month_day(day) + months(count);
  // If the month is too short, its last day is used: 31 January plus one month is 28 or 29
  // February.
  if (!date.ok()) date = date.year() / date.month() / last;
  return local_days(date) + (time - day);
}

string politeText(local_seconds time, DateStyle dateStyle, DateStyle timeStyle) {
  auto& here = Universe::current().state<State>();
  auto& format = here.formats[{dateStyle, timeStyle}];
  if (!format) format = Icu::makeDateFormat(here.localeId, dateStyle, timeStyle);
  return format(time);
}

}  // namespace

double timeNow() { return Universe::current().process().clock().now(); }

double timeNowForAnimation() { return HxTimer::now(); }

double timeIntervalSinceAppLaunch() {
  return timeNowForAnimation() - Universe::current().process().startedAt();
}

Components currentDateTimeInLocalizedComponents() {
  // All parts come from a single reading of the clock, so they fit together even around midnight.
  local_seconds now = shownAt(wholeSecondOf({}), true);
  auto day = floor<days>(now);
  year_month_day date(day);
  hh_mm_ss clock(now - day);
  return {static_cast<int>(date.year()),
          static_cast<int>(static_cast<unsigned>(date.month())),
          static_cast<int>(static_cast<unsigned>(date.day())),
          static_cast<int>(clock.hours().count()),
          static_cast<int>(clock.minutes().count()),
          static_cast<int>(clock.seconds().count())};
}

string timeInIso8601Format(optional<double> time, bool isLocal) {
  // Only UTC is marked, with "Z"; a local stamp carries no zone.
  return stampText(shownAt(nearestMillisecondTo(time), isLocal)) + (isLocal ? "" : "Z");
}

string timeInIso8601FormatNearestSecond(optional<double> time, bool isLocal) {
  return stampText(shownAt(wholeSecondOf(time), isLocal)) + (isLocal ? "" : "Z");
}

string dateInIso8601Format(optional<double> time, bool isLocal) {
  return dateText(floor<days>(shownAt(wholeSecondOf(time), isLocal))) + (isLocal ? "" : "Z");
}

string timeInIso8601FormatWithTimeZone(optional<double> time) {
  // The time is fixed once. Otherwise, without an argument, the stamp and its offset could come
  // from different moments.
  double moment = checkedTime(time);
  return formatDateTimeAsLocal(moment) + timeZoneInIso8601Format(moment);
}

string timeZoneInIso8601Format(optional<double> time) {
  auto offset = static_cast<int>(localZone().offsetAt(wholeSecondOf(time)).count() / 60);
  // The sign is written separately, since -30 minutes have 0 whole hours, which would lose it: the
  // result is "-00:30".
  return formatText("%s%02d:%02d", offset < 0 ? "-" : "+", std::abs(offset) / 60,
                    std::abs(offset) % 60);
}

string formatDateTimeAsLocal(double time) { return timeInIso8601FormatNearestSecond(time, true); }

// Unlike the other functions for UTC, this adds no "Z".
string formatDateTimeAsUTC(double time) { return stampText(shownAt(wholeSecondOf(time), false)); }

string addDaysInIso8601Format(optional<double> time, bool isLocal, int count) {
  // The days are added to the clock time, so the local time of day stays the same across a change
  // to summer time.
  return stampText(shownAt(nearestMillisecondTo(time), isLocal) + days(count)) +
         (isLocal ? "" : "Z");
}

bool isLike(string_view text, string_view sample) {
  return std::ranges::equal(text, sample, [](char character, char wanted) {
    // A "0" in the sample stands for any digit; every other character must match exactly.
    return wanted == '0' ? character >= '0' && character <= '9' : character == wanted;
  });
}

std::pair<string_view, string_view> splitIso8601DateUptoSeconds(string_view stamp) {
  size_t length = std::min<size_t>(stamp.size(), 19);
  // Both parts point into the given stamp, so they are valid only as long as its text. A short
  // stamp leaves the second part empty.
  return {stamp.substr(0, length), stamp.substr(length)};
}

optional<int> differenceInDays(string_view a, string_view b) {
  auto dateOf = [](string_view stamp) {
    // Only the date counts, so from 23:59:59 to 00:00:00 on the next day is one day. A date
    // without a time is accepted too.
    return readClock(string(stamp.substr(0, 10)) + "T00:00:00");
  };
  auto from = dateOf(a);
  auto to = dateOf(b);
  if (!from || !to) return std::nullopt;
  return static_cast<int>(floor<days>(*to - *from).count());
}

optional<double> differenceInSeconds(string_view a, string_view b, bool isLocal) {
  auto read = [isLocal](string_view stamp) -> optional<double> {
    if (!isLocal) return readMoment(stamp);
    auto clock = readClock(stamp);
    if (!clock) return std::nullopt;
    // Converting through the zone gives the time that really passed, even across a clock change.
    // Fractions and any zone in the stamps are ignored in this mode.
    return static_cast<double>(localZone().momentOf(*clock).time_since_epoch().count());
  };
  auto from = read(a);
  auto to = read(b);
  if (!from || !to) return std::nullopt;
  return *to - *from;
}

optional<string> addTimeInSeconds(string_view stamp, double count) {
  auto clock = readClock(stamp);
  constexpr double kLongest = 1e12;  // longer than all years that a stamp can have
  // The bound, which also refuses NaN, must come before the rounding to an integer.
  if (!clock || !(std::abs(count) < kLongest)) return std::nullopt;
  auto moved = *clock + seconds(std::llround(count));
  auto year = static_cast<int>(year_month_day(floor<days>(moved)).year());
  // Checked here because `stampText` would raise an Error for such a year, while this function
  // returns nothing.
  if (year < 0 || year > 9999) return std::nullopt;
  return stampText(moved);
}

optional<Difference> localizedDiffInAllComponents(string_view a, string_view b) {
  auto from = readClock(a);
  auto to = readClock(b);
  if (!from || !to) return std::nullopt;
  bool isEarlier = *to < *from;
  // The parts are computed from the earlier to the later clock, so they are never negative;
  // `isEarlier` keeps the direction.
  if (isEarlier) std::swap(from, to);
  auto monthOf = [](local_seconds time) {
    year_month_day date(floor<days>(time));
    return date.year() / date.month();
  };
  auto count = static_cast<int>((monthOf(*to) - monthOf(*from)).count());
  // The difference of the calendar months can be one too many. From 31 January 10:00 to 1 March
  // 09:00 it is 2, but 31 March is too late, so 1 month remains. Counted from 28 February 10:00,
  // the rest is 23 hours.
  if (sameDayMonthsLater(*from, count) > *to) --count;
  seconds rest = *to - sameDayMonthsLater(*from, count);
  auto wholeDays = floor<days>(rest);
  hh_mm_ss clock(rest - wholeDays);
  return Difference{isEarlier,
                    count / 12,
                    count % 12,
                    static_cast<int>(wholeDays.count()),
                    static_cast<int>(clock.hours().count()),
                    static_cast<int>(clock.minutes().count()),
                    static_cast<int>(clock.seconds().count())};
}

string politeDate(int year, int month, int day, DateStyle style) {
  // A negative number becomes a huge unsigned one, which `clockOf` refuses, so the result is an
  // empty text.
  auto date = clockOf({static_cast<unsigned>(year), static_cast<unsigned>(month),
                       static_cast<unsigned>(day), 0, 0, 0});
  if (!date) return "";
  auto& known = Universe::current().state<State>().politeDates[style];
  auto found = known.find(*date);
  if (found != known.end()) return found->second;
  // When full, the cache is emptied completely, so no record of the order of use is needed.
  if (known.size() == kMostPoliteDates) known.clear();
  return known[*date] = politeText(*date, style, DateStyle::kNone);
}

string politeDateFromTimestamp(string_view stamp, DateStyle dateStyle, DateStyle timeStyle) {
  // The stamp may be surrounded by other text. Its clock time is shown as it stands, without
  // converting the zone.
  auto numbers = findNumbers(stamp);
  auto clock = numbers ? clockOf(*numbers) : std::nullopt;
  return clock ? politeText(*clock, dateStyle, timeStyle) : "";
}

}  // namespace talvo::LkDate
