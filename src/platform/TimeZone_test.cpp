/*
 * Checks momentOf around both clock changes of 2012 in New York.
 */
#include "platform/TimeZone.h"

#include <gtest/gtest.h>

#include "platform/sim/SimulatedDevice.h"

namespace talvo {

TEST(TimeZone, FindsTheMomentThatClocksShow) {
  using namespace std::chrono;
  sim::SimulatedTimeZone zone;
  zone.name = "America/New_York";
  const auto day = 2012y / March / 11;
  EXPECT_EQ(zone.momentOf(local_days(day) + 1h), sys_days(day) + 6h);
  // The clock never shows 2:00 on this day. With the offset before the change, -5 hours, it
  // becomes 7:00 UTC, the same moment as 3:00.
  EXPECT_EQ(zone.momentOf(local_days(day) + 2h), sys_days(day) + 7h) << "skipped";
  EXPECT_EQ(zone.momentOf(local_days(day) + 3h), sys_days(day) + 7h);
  const auto longDay = 2012y / November / 4;
  EXPECT_EQ(zone.momentOf(local_days(longDay) + 1h), sys_days(longDay) + 5h) << "the first of two";
  EXPECT_EQ(zone.momentOf(local_days(longDay) + 2h), sys_days(longDay) + 7h);
}

}  // namespace talvo
