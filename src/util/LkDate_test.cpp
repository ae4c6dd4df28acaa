/*
 * Pins down how times become stamps, how stamps are read and compared, and how dates are shown to
 * the user. The tests run on a simulated device, whose zone, language and clock they can set
 * before they call the functions. Many cases sit in tables of literal stamps. The interesting
 * values lie at borders: the ends of months and years, the hours when clocks change, and times
 * before 1970.
 */
#include "util/LkDate.h"

#include <cmath>

#include "testing/Simulated.h"

namespace talvo {

using LkDate::DateStyle;
using testing::Optional;

class LkDateTest : public sim::Simulated {
 protected:
  // The functions take no time zone but use that of the device, so this must come before the calls
  // that it should affect.
  void travelTo(const char* zone) { device.timeZone().name = zone; }
};

TEST_F(LkDateTest, WritesTimeStamps) {
  travelTo("Europe/Berlin");
  // The full stamp is rounded to milliseconds, while the stamp to the second loses its fraction.
  // So the two can disagree: -0.0004 rounds to 0 and gives 2001, but it lies in second -1, the
  // last one of 2000.
  const struct {
    double time;
    const char* utc;
    const char* toTheSecond;
    // The clock in Berlin, one hour ahead of UTC in winter and two in summer.
    const char* local;
  } cases[] = {
      {319659344.54388, "2011-02-17T18:15:44.544Z", "2011-02-17T18:15:44Z",
       "2011-02-17T19:15:44.544"},
      {0, "2001-01-01T00:00:00.000Z", "2001-01-01T00:00:00Z", "2001-01-01T01:00:00.000"},
      // Rounding leads to the next year, not to a 60th second.
      {-0.0004, "2001-01-01T00:00:00.000Z", "2000-12-31T23:59:59Z", "2001-01-01T01:00:00.000"},
      // The end of February in a leap year, a date in summer, and a date before 1970.
      {478483199.9, "2016-02-29T23:59:59.900Z", "2016-02-29T23:59:59Z", "2016-03-01T00:59:59.900"},
      {457142399.9, "2015-06-27T23:59:59.900Z", "2015-06-27T23:59:59Z", "2015-06-28T01:59:59.900"},
      {-1293926400, "1960-01-01T00:00:00.000Z", "1960-01-01T00:00:00Z", "1960-01-01T01:00:00.000"},
  };
  for (auto& c : cases) {
    EXPECT_EQ(LkDate::timeInIso8601Format(c.time), c.utc);
    EXPECT_EQ(LkDate::timeInIso8601FormatNearestSecond(c.time), c.toTheSecond);
    EXPECT_EQ(LkDate::timeInIso8601Format(c.time, true), c.local);
  }
  // One moment with two dates: 23:59:59 in UTC is already 01:59:59 of the next day in Berlin.
  EXPECT_EQ(LkDate::dateInIso8601Format(457142399), "2015-06-27Z");
  EXPECT_EQ(LkDate::dateInIso8601Format(457142399, true), "2015-06-28");
  EXPECT_EQ(LkDate::formatDateTimeAsUTC(319659344), "2011-02-17T18:15:44");
  travelTo("America/Chicago");
  EXPECT_EQ(LkDate::formatDateTimeAsLocal(0), "2000-12-31T18:00:00");
}

TEST_F(LkDateTest, WritesTheOffsetThatHeldAtTheTime) {
  travelTo("Europe/Berlin");
  // The offset belongs to the time that is written, not to the current one: Berlin has +01:00 in
  // February and +02:00 in June.
  EXPECT_EQ(LkDate::timeInIso8601FormatWithTimeZone(319659344), "2011-02-17T19:15:44+01:00");
  EXPECT_EQ(LkDate::timeInIso8601FormatWithTimeZone(457142399), "2015-06-28T01:59:59+02:00");
  travelTo("America/St_Johns");
  // The minus sign applies to hours and minutes together: 18:15:44 less 3:30 is 14:45:44.
  EXPECT_EQ(LkDate::timeInIso8601FormatWithTimeZone(319659344), "2011-02-17T14:45:44-03:30");
  travelTo("UTC");
  EXPECT_EQ(LkDate::timeZoneInIso8601Format(), "+00:00");
}

TEST_F(LkDateTest, RefusesTimesWithoutADate) {
  // 3e11 seconds are about 9500 years and lead beyond 9999; -1e11 are about 3170 years and lead to
  // before year 0. -1e300 fits into no integer type, so the range must be checked before a
  // conversion.
  for (double time : {std::nan(""), HUGE_VAL, -1e300, 3e11, -1e11})
    EXPECT_THROW(LkDate::timeInIso8601Format(time), Error) << time;
}

TEST_F(LkDateTest, MovesByDays) {
  EXPECT_EQ(LkDate::addDaysInIso8601Format(319659344.54388, false, 3), "2011-02-20T18:15:44.544Z");
  // The clock is set forward in the night between the two dates.
  travelTo("America/New_York");
  // The start is 15:46:40 on March 10. Only 23 hours pass until the clock shows that time again,
  // so adding 86400 seconds would give 16:46:40.
  EXPECT_EQ(LkDate::addDaysInIso8601Format(353105200, true, 1), "2012-03-11T15:46:40.000");
  EXPECT_EQ(LkDate::addDaysInIso8601Format(353105200, true, -10), "2012-02-29T15:46:40.000");
}

TEST_F(LkDateTest, CountsTheDaysBetweenDates) {
  // Only the dates count, so one second across midnight is a whole day. 2012 has a February 29 but
  // 1900 has none, which makes the same two dates two days apart in one year and one in the other.
  // The last case but one crosses 1970, where Unix day numbers change their sign.
  const struct {
    const char* from;
    const char* to;
    int days;
  } cases[] = {
      {"2012-03-03T09:12:34", "2012-03-21T08:34:45", 18},
      {"2012-03-10T23:59:59", "2012-03-11T00:00:00", 1},
      {"2012-02-28", "2012-03-01", 2},
      {"1900-02-28", "1900-03-01", 1},
      {"1969-12-31", "1970-01-01T12:00:00.5Z", 1},
      {"2012-03-21", "2012-03-21T23:00:00", 0},
  };
  for (auto& c : cases) {
    EXPECT_THAT(LkDate::differenceInDays(c.from, c.to), Optional(c.days)) << c.from;
    EXPECT_THAT(LkDate::differenceInDays(c.to, c.from), Optional(-c.days)) << c.from;
  }
}

TEST_F(LkDateTest, CountsTheSecondsBetweenMoments) {
  // An offset is taken off before comparing: 11:12:35+02:00 is 09:12:35Z, one second after the
  // start. It can also be written without a colon. The leap second 23:59:60 is accepted and equals
  // the midnight that follows.
  const struct {
    const char* from;
    const char* to;
    double seconds;
  } cases[] = {
      {"2012-06-03T09:12:34.0Z", "2012-06-21T08:34:45.0Z", 1552931},
      {"2001-01-01T00:00:00.0Z", "2011-02-17T18:15:44.544Z", 319659344.544},
      {"2001-01-01T00:00:00Z", "1969-12-31T23:59:59.5Z", -978307200.5},
      {"2012-06-03T09:12:34Z", "2012-06-03T11:12:35+02:00", 1},
      {"2012-06-03T09:12:34Z", "2012-06-03T05:42:34-0330", 0},
      {"2016-12-31T23:59:60Z", "2017-01-01T00:00:00Z", 0},
  };
  for (auto& c : cases) {
    auto seconds = LkDate::differenceInSeconds(c.from, c.to);
    ASSERT_TRUE(seconds) << c.to;
    // A tolerance is needed, because a double can't hold a fraction such as .544 exactly.
    EXPECT_NEAR(*seconds, c.seconds, 1e-6) << c.to;
  }
}

TEST_F(LkDateTest, LocalStampsFollowTheClocksOfTheZone) {
  // What counts is the time that really passes. From March to April in New York, 49 days less
  // 37:49 minutes would be 4231331 seconds, but the lost hour leaves 4227731. The day in November
  // has 25 hours, which makes 90000.
  const struct {
    const char* zone;
    const char* from;
    const char* to;
    double seconds;
  } cases[] = {
      {"UTC", "2012-06-03T09:12:34", "2012-06-21T08:34:45", 1552931},
      {"America/New_York", "2012-06-03T09:12:34", "2012-06-21T08:34:45", 1552931},
      {"America/New_York", "2012-03-03T09:12:34", "2012-04-21T08:34:45", 4227731},
      {"America/New_York", "2012-03-11T01:59:59", "2012-03-11T03:00:00", 1},
      {"America/New_York", "2012-11-03T12:00:00", "2012-11-04T12:00:00", 90000},
      // A place with half an hour of summer time, and a country that skipped a whole day.
      {"Australia/Lord_Howe", "2020-10-04T01:59:59", "2020-10-04T02:30:00", 1},
      {"Pacific/Apia", "2011-12-29T23:59:59", "2011-12-31T00:00:00", 1},
      {"Europe/London", "1965-06-01T12:00:00", "1965-12-01T12:00:00", 15814800},
  };
  for (auto& c : cases) {
    travelTo(c.zone);
    EXPECT_THAT(LkDate::differenceInSeconds(c.from, c.to, true), Optional(c.seconds)) << c.from;
    EXPECT_THAT(LkDate::differenceInSeconds(c.to, c.from, true), Optional(-c.seconds)) << c.from;
  }
}

TEST_F(LkDateTest, CorrectingADateGivesThatDate) {
  // A correction adds the difference between two dates to the first of them. The result must be the
  // second date, in every time zone and season.
  for (const char* zone : {"America/New_York", "Australia/Lord_Howe", "Pacific/Apia"}) {
    travelTo(zone);
    // Gives whole seconds from about 1937 to 2032, so that pairs lie on both sides of 1970 and
    // 2001.
    auto anyStamp = [&] {
      return LkDate::formatDateTimeAsUTC(static_cast<double>(world.random()() % 3'000'000'000) -
                                         2e9);
    };
    for (int i = 0; i < 500; i++) {
      std::string from = anyStamp();
      std::string to = anyStamp();
      // Without `isLocal`, both stamps are read as UTC, and the addition ignores summer time as
      // well. If only one of the two followed the zone, pairs from different seasons would be an
      // hour off.
      auto seconds = LkDate::differenceInSeconds(from, to);
      ASSERT_TRUE(seconds);
      ASSERT_THAT(LkDate::addTimeInSeconds(from, *seconds), Optional(to)) << zone << " " << from;
    }
    // The clocks here skipped this hour, but not where the picture was taken.
    EXPECT_THAT(LkDate::addTimeInSeconds("2012-03-11T01:30:00", 3600),
                Optional(std::string("2012-03-11T02:30:00")));
  }
  // The sum is far beyond the year 9999, so there is no stamp for it.
  EXPECT_FALSE(LkDate::addTimeInSeconds("2012-03-11T01:30:00", 1e300));
}

TEST_F(LkDateTest, WhatIsNoStampGivesNothing) {
  const std::string good = "2012-06-03T09:12:34";
  // Several of these have the right length or nearly the right form, so each position must be
  // checked: a sign or a space in place of a digit, a month with three digits, a space instead of
  // the T, and days that don't exist.
  for (std::string bad :
       {"", "2012", "0000-00-00T00:00:00", "2012-13-01T00:00:00", "2011-02-29T00:00:00",
        "2012-257-1T00:00:00", "2012-06-03 09:12:34", "2012:06:03T09:12:34", "-012-06-03T09:12:34",
        " 2012-06-03T09:12:34", "20x2-06-03T09:12:34", "99999999999-01-01T00:00:00"}) {
    EXPECT_FALSE(LkDate::differenceInSeconds(good, bad)) << bad;
    EXPECT_FALSE(LkDate::differenceInSeconds(bad, good, true)) << bad;
    EXPECT_FALSE(LkDate::addTimeInSeconds(bad, 1)) << bad;
    EXPECT_FALSE(LkDate::localizedDiffInAllComponents(good, bad)) << bad;
  }
  for (const char* bad : {"", "2012-06", "2012-00-00", "0000-00-00", "2011-02-29T00:00:00"})
    EXPECT_FALSE(LkDate::differenceInDays(good, bad)) << bad;
  // After the seconds, only a fraction and then a time zone may follow, each complete and at most
  // once. The last text is a byte outside ASCII, which is negative where char is signed.
  for (const char* rest : {"T", "+", "+1", "+01:0", "Zulu", ".5.5Z", "Z+01:00", "\xff"})
    EXPECT_FALSE(LkDate::differenceInSeconds(good, good + rest)) << rest;
  // Hour 24 and minute 60 are refused, although second 60 is accepted for leap seconds.
  EXPECT_FALSE(LkDate::differenceInSeconds(good, "2012-06-03T24:00:00"));
  EXPECT_FALSE(LkDate::differenceInSeconds(good, "2012-06-03T09:60:00"));
}

TEST_F(LkDateTest, DiffersInCalendarComponents) {
  // The largest units are counted first, and a day that a month lacks becomes its last day. From
  // January 31, one month leads to February 29, and one more day to March 1. From February 29, a
  // year is complete on February 28 at the same time of day; one second earlier, it is 11 months,
  // 29 days and 23:59:59.
  const struct {
    const char* from;
    const char* to;
    LkDate::Difference difference;
  } cases[] = {
      {"2012-01-01T09:12:34", "2011-12-29T08:11:33", {true, 0, 0, 3, 1, 1, 1}},
      {"2012-01-01T09:12:34", "2012-01-01T09:12:34", {false, 0, 0, 0, 0, 0, 0}},
      {"2012-01-31T00:00:00", "2012-03-01T00:00:00", {false, 0, 1, 1, 0, 0, 0}},
      {"2012-02-29T12:00:00", "2013-02-28T11:59:59", {false, 0, 11, 29, 23, 59, 59}},
      {"2012-02-29T12:00:00", "2013-02-28T12:00:00", {false, 1, 0, 0, 0, 0, 0}},
      {"1950-12-31T23:59:59", "2013-01-01T00:00:00", {false, 62, 0, 0, 0, 0, 1}},
  };
  for (auto& c : cases) {
    auto difference = LkDate::localizedDiffInAllComponents(c.from, c.to);
    ASSERT_TRUE(difference);
    // The names are bound by position, so they must follow the order of the fields in
    // `Difference`.
    auto [isEarlier, years, months, days, hours, minutes, seconds] = *difference;
    auto& wanted = c.difference;
    EXPECT_EQ(isEarlier, wanted.isEarlier);
    EXPECT_THAT((std::array{years, months, days, hours, minutes, seconds}),
                testing::ElementsAre(wanted.years, wanted.months, wanted.days, wanted.hours,
                                     wanted.minutes, wanted.seconds))
        << c.from << " to " << c.to;
  }
}

TEST_F(LkDateTest, SplitsStamps) {
  using Parts = std::pair<std::string_view, std::string_view>;
  EXPECT_EQ(LkDate::splitIso8601DateUptoSeconds("2012-06-03T09:12:34.5Z"),
            Parts("2012-06-03T09:12:34", ".5Z"));
  // A text shorter than 19 characters is returned whole, with an empty rest.
  EXPECT_EQ(LkDate::splitIso8601DateUptoSeconds("2012-06-03"), Parts("2012-06-03", ""));
}

TEST_F(LkDateTest, ShowsDatesInEnglish) {
  travelTo("America/New_York");  // the result doesn't depend on the device's time zone
  EXPECT_EQ(LkDate::politeDate(2012, 10, 7), "Oct 7, 2012");
  EXPECT_EQ(LkDate::politeDate(2012, 10, 7, DateStyle::kShort), "10/7/12");
  EXPECT_EQ(LkDate::politeDate(2012, 10, 7, DateStyle::kLong), "October 7, 2012");
  EXPECT_EQ(LkDate::politeDate(1850, 2, 28, DateStyle::kFull), "Thursday, February 28, 1850");
  // Checks that the Gregorian calendar also holds before 1582. Julian dates would show another day
  // here.
  EXPECT_EQ(LkDate::politeDate(1500, 2, 28), "Feb 28, 1500");
  const std::string stamp = "2012-12-07T14:51:29";
  EXPECT_EQ(LkDate::politeDateFromTimestamp(stamp, DateStyle::kMedium, DateStyle::kMedium),
            "Dec 7, 2012, 2:51:29 PM");
  EXPECT_EQ(LkDate::politeDateFromTimestamp(stamp + ".5Z", DateStyle::kNone, DateStyle::kShort),
            "2:51 PM");
  // New York skipped this half hour, so a detour through the device's local time would change the
  // result.
  EXPECT_EQ(
      LkDate::politeDateFromTimestamp("2012-03-11T02:30:00", DateStyle::kShort, DateStyle::kFull),
      "3/11/12, 2:30:00 AM");
  // Reading for display is more lenient than calculating: text before the date and single digits
  // are accepted.
  EXPECT_EQ(LkDate::politeDateFromTimestamp("taken 5-2012-3-1T2:30:0", DateStyle::kShort,
                                            DateStyle::kNone),
            "3/1/12");
}

TEST_F(LkDateTest, RemembersTheDatesItShowed) {
  // More dates than are cached, each of them twice.
  for (int i = 0; i < 500; i++) {
    // The integer division gives 1900, 1901, 1900, 1901, 1902, 1903 and so on up to 2149, so each
    // year returns after one other year.
    int year = 1900 + i / 4 * 2 + i % 2;
    EXPECT_EQ(LkDate::politeDate(year, 5, 1),
              LkDate::politeDateFromTimestamp(std::to_string(year) + "-05-01T00:00:00",
                                              DateStyle::kMedium, DateStyle::kNone));
  }
}

TEST_F(LkDateTest, ShowsDatesInTheUsersLanguage) {
  // The language also decides the order of day and month and whether the clock has 24 hours.
  device.localization().localeId = "de-DE";
  EXPECT_EQ(LkDate::politeDate(2012, 3, 7, DateStyle::kFull), "Mittwoch, 7. März 2012");
  EXPECT_EQ(
      LkDate::politeDateFromTimestamp("2012-12-07T14:51:29", DateStyle::kShort, DateStyle::kShort),
      "07.12.12, 14:51");
}

TEST_F(LkDateTest, ShowsNothingForWhatIsNoDate) {
  EXPECT_EQ(LkDate::politeDate(0, 0, 0), "");
  // 257 cut to eight bits is 1, so a month that is narrowed before it is checked would pass as
  // January.
  EXPECT_EQ(LkDate::politeDate(2012, 257, 1), "");
  EXPECT_EQ(LkDate::politeDate(2012, -1, 1), "");
  EXPECT_EQ(LkDate::politeDate(2011, 2, 29), "");
  // A date without a time isn't enough here. The texts of a megabyte must neither overflow a
  // number nor exhaust the stack.
  for (std::string stamp : {std::string("0000-00-00T00:00:00"), std::string("2012-12-07"),
                            std::string("99999999999-01-01T00:00:00"), std::string(1 << 20, '1'),
                            std::string(1 << 20, '-')})
    EXPECT_EQ(LkDate::politeDateFromTimestamp(stamp, DateStyle::kMedium, DateStyle::kMedium), "");
}

TEST_F(LkDateTest, TellsTheTime) {
  travelTo("Asia/Tokyo");
  // The simulated clock starts at the beginning of 2021 in UTC, so an hour later it is 01:00 there
  // and 10:00 in Tokyo.
  world.runFor(3600);
  EXPECT_EQ(LkDate::timeNow(), world.now());
  EXPECT_NEAR(LkDate::timeIntervalSinceAppLaunch(), 3600, 1);
  EXPECT_EQ(LkDate::timeInIso8601FormatNearestSecond(), "2021-01-01T01:00:00Z");
  auto now = LkDate::currentDateTimeInLocalizedComponents();
  EXPECT_THAT((std::array{now.year, now.month, now.day, now.hour, now.minute, now.second}),
              testing::ElementsAre(2021, 1, 1, 10, 0, 0));
}

}  // namespace talvo
