/*
 * Checks both styles against one table of ages, many of them right at the limits where the wording
 * changes.
 */
#include "models/TalRelativeDates.h"

#include "testing/Simulated.h"
#include "util/LkDate.h"

namespace talvo {
namespace {

struct TalRelativeDatesTest : sim::Simulated {};

TEST_F(TalRelativeDatesTest, TellWhatPeopleWouldSay) {
  using TalRelativeDates::Older;
  constexpr double kDay = 86400;
  struct {
    double age;
    const char *shortText, *longText;
    Older older = Older::dated;
  } cases[] = {{-2, "not yet", "not yet"},
               {3, "just now", "just now"},
               {61, "1m", "1 minute ago"},
               {90, "2m", "2 minutes ago"},
               {54 * 60 + 59, "55m", "55 minutes ago"},
               {55 * 60, "1h", "1 hour ago"},
               {10 * kDay, "10d", "10 days ago"},
               {40 * kDay, "Nov 22", "November 22"},
               {400 * kDay, "Nov 28, 2019", "November 28, 2019"},
               {40 * kDay, "1mo", "1 month ago", Older::counted},
               {359 * kDay, "12mo", "12 months ago", Older::counted},
               {360 * kDay, "1yr", "1 year ago", Older::counted}};
  // The expected dates need a clock that stands at 1 January 2021: 40 days earlier is 22 November
  // 2020, and 400 days earlier 28 November 2019. It must not advance before the calls either,
  // since one more second turns "55m" into "1h".
  for (const auto& [age, shortText, longText, older] : cases) {
    const std::string stamp = LkDate::timeInIso8601Format(LkDate::timeNow() - age);
    EXPECT_EQ(TalRelativeDates::shortDate(stamp, older), shortText);
    EXPECT_EQ(TalRelativeDates::longDate(stamp, older), longText);
  }
  EXPECT_EQ(world.consoles(), "");
}

}  // namespace
}  // namespace talvo
