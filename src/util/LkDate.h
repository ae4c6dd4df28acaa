#pragma once

// The clock, and dates as texts.
//
// A time is a number of seconds since 2001-01-01T00:00:00Z. Documents, logs and requests carry it
// as ISO 8601 text, of which there are two kinds: UTC stamps end in "Z"; local stamps have no zone
// and mean the time that the device's clocks show, wherever the device is. Both count days by the
// Gregorian calendar, from year 0 to 9999; other times raise an Error.
//
// Texts to read come from cameras, files and other devices: what can't be read gives nothing, such
// as the "0000-00-00T00:00:00" of a photo without a date.

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "util/Icu.h"

namespace talvo::LkDate {

// The clock.

double timeNow();
/// For measuring durations: never goes back.
double timeNowForAnimation();
double timeIntervalSinceAppLaunch();

struct Components {
  int year, month, day, hour, minute, second;
};
/// What the device's clock shows.
Components currentDateTimeInLocalizedComponents();

// Writing. Without a time they write the present one.

/// 2011-02-17T18:15:44.544Z, or the local stamp without Z.
std::string timeInIso8601Format(std::optional<double> time = {}, bool isLocal = false);
/// The same without the fraction, which is cut off.
std::string timeInIso8601FormatNearestSecond(std::optional<double> time = {}, bool isLocal = false);
/// 2011-02-17Z, or the local date without Z.
std::string dateInIso8601Format(std::optional<double> time = {}, bool isLocal = false);
/// The local stamp to the second with its offset from UTC: 2011-02-17T19:15:44+01:00.
std::string timeInIso8601FormatWithTimeZone(std::optional<double> time = {});
/// The offset from UTC at that time: +01:00.
std::string timeZoneInIso8601Format(std::optional<double> time = {});
/// 2011-02-17T19:15:44, in local time and in UTC.
std::string formatDateTimeAsLocal(double time);
std::string formatDateTimeAsUTC(double time);
/// The time moved by whole days, as timeInIso8601Format writes it; the clock shows the same time of
/// day.
std::string addDaysInIso8601Format(std::optional<double> time, bool isLocal, int days);

// Reckoning with stamps.

/// The first 19 characters, which are date and time to the second, and the rest.
std::pair<std::string_view, std::string_view> splitIso8601DateUptoSeconds(std::string_view stamp);
/// How often the date changes from a to b, stamps or plain dates; negative when b is earlier.
std::optional<int> differenceInDays(std::string_view a, std::string_view b);
/// The seconds that pass from a to b; negative when b is earlier. A stamp without a zone counts as
/// UTC. With isLocal both are what the device's clocks show, to the second; a fraction and a zone
/// behind it aren't looked at.
std::optional<double> differenceInSeconds(std::string_view a, std::string_view b,
                                          bool isLocal = false);
/// What a clock shows that many seconds after it has shown the stamp, wherever it is: no summer
/// time comes between. Without fraction and zone.
std::optional<std::string> addTimeInSeconds(std::string_view stamp, double seconds);

struct Difference {
  bool isEarlier;  // whether b lies before a
  int years, months, days, hours, minutes, seconds;
};
/// What lies between the dates and times of two stamps as a calendar counts it.
std::optional<Difference> localizedDiffInAllComponents(std::string_view a, std::string_view b);

// For the user to read, in the user's language.

using Icu::DateStyle;
/// Empty for a date that no calendar has.
std::string politeDate(int year, int month, int day, DateStyle style = DateStyle::kMedium);
/// Date and time of the stamp, each in its style. Empty for a text without them.
std::string politeDateFromTimestamp(std::string_view stamp, DateStyle dateStyle,
                                    DateStyle timeStyle);

}  // namespace talvo::LkDate
