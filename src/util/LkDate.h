#pragma once

// The current time, and dates as text.
//
// A time is a number of seconds since 2001-01-01T00:00:00Z. Documents, logs and requests contain
// times as ISO 8601 text, called stamps. There are two kinds: UTC stamps end in "Z". Local stamps
// have no time zone, and give the time that the device's clock shows, wherever the device is. Both
// use the Gregorian calendar, from year 0 to 9999; other times raise an Error.
//
// Texts that are read come from cameras, files and other devices. If a text can't be read, such as
// the "0000-00-00T00:00:00" of a photo without a date, the functions return std::nullopt.

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "util/Icu.h"

namespace talvo::LkDate {

// The current time.

double timeNow();
/// The same as `HxTimer::now`, for scripts.
double timeNowForAnimation();
double timeIntervalSinceAppLaunch();

struct Components {
  int year, month, day, hour, minute, second;
};
/// Returns the date and time that the device's clock shows now.
Components currentDateTimeInLocalizedComponents();

// Writing stamps. If no time is given, these functions use the current one.

/// Returns a stamp such as 2011-02-17T18:15:44.544Z; a local stamp has no Z.
std::string timeInIso8601Format(std::optional<double> time = {}, bool isLocal = false);
/// Returns a stamp without a fraction, such as 2011-02-17T18:15:44Z; a local stamp has no Z. The
/// fraction is cut off, not rounded.
std::string timeInIso8601FormatNearestSecond(std::optional<double> time = {}, bool isLocal = false);
/// Returns a date such as 2011-02-17Z; a local date has no Z.
std::string dateInIso8601Format(std::optional<double> time = {}, bool isLocal = false);
/// Returns the local stamp without a fraction, followed by the offset from UTC:
/// 2011-02-17T19:15:44+01:00.
std::string timeInIso8601FormatWithTimeZone(std::optional<double> time = {});
/// Returns the offset from UTC at that time, such as +01:00.
std::string timeZoneInIso8601Format(std::optional<double> time = {});
/// Returns a local stamp without a fraction, such as 2011-02-17T19:15:44.
std::string formatDateTimeAsLocal(double time);
/// Returns the date and time in UTC, without a fraction and without the Z of a UTC stamp:
/// 2011-02-17T18:15:44.
std::string formatDateTimeAsUTC(double time);
/// Adds a number of days and returns the result in the format of timeInIso8601Format. The clock
/// shows the same time of day as before, even if summer time begins or ends in between.
std::string addDaysInIso8601Format(std::optional<double> time, bool isLocal, int days);

/// Returns whether a text has the form of the sample, in which "0" stands for any digit:
/// `isLike(text, "0000-00-00")`.
bool isLike(std::string_view text, std::string_view sample);

// Calculating with stamps.

/// Splits a stamp after 19 characters, into the date and time without a fraction, and the rest.
std::pair<std::string_view, std::string_view> splitIso8601DateUptoSeconds(std::string_view stamp);
/// Returns the number of days from the date of `a` to the date of `b`; negative if `b` is earlier.
/// Both can be stamps or dates. The time of day is ignored.
std::optional<int> differenceInDays(std::string_view a, std::string_view b);
/// Returns the number of seconds from `a` to `b`; negative if `b` is earlier. A stamp without a
/// time zone is read as UTC. With `isLocal`, both are read as local time, and their fraction and
/// time zone are ignored.
std::optional<double> differenceInSeconds(std::string_view a, std::string_view b,
                                          bool isLocal = false);
/// Adds seconds to a stamp as if there were no summer time, and returns the result without a
/// fraction or time zone. So the result is what a clock at the place of the stamp would show.
std::optional<std::string> addTimeInSeconds(std::string_view stamp, double seconds);

struct Difference {
  bool isEarlier;  // whether `b` is earlier than `a`
  int years, months, days, hours, minutes, seconds;
};
/// Returns the time between two stamps in years, months, days and so on, as a calendar counts them.
/// The fractions and time zones of the stamps are ignored.
std::optional<Difference> localizedDiffInAllComponents(std::string_view a, std::string_view b);

// Texts for the user, in the user's language.

using Icu::DateStyle;
/// Returns a date as text; an empty text if there is no such date.
std::string politeDate(int year, int month, int day, DateStyle style = DateStyle::kMedium);
/// Returns the date and time of a stamp as text, each in its style. The time zone is ignored, so a
/// UTC stamp is shown in UTC. Returns an empty text if the stamp can't be read.
std::string politeDateFromTimestamp(std::string_view stamp, DateStyle dateStyle,
                                    DateStyle timeStyle);

}  // namespace talvo::LkDate
