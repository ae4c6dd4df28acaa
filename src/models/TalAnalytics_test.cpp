/*
 * Checks that screens are reported only while the user allows it, and that the question is asked
 * once. Reports go to a file that the test reads at the end. Its steps follow one user through
 * successive choices, so their order matters, and each screen is named after the state in which it
 * is shown.
 */
#include "models/TalAnalytics.h"

#include "accounts/ZuUserSettings.h"
#include "models/ModelsFixture.h"
#include "models/TalSettings.h"
#include "runtime/diagnostics/AnalyticsFile.h"
#include "runtime/diagnostics/HxAnalyticsServiceImp.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

struct TalAnalyticsTest : ModelsFixture {
  TalAnalyticsTest() {
    HxAnalyticsServiceImp::addTo(device.process().modules());
    device.process().provide<HxAnalyticsManager>(std::make_shared<AnalyticsFile>(path));
  }
  // Although declared below the constructor, this is set before the constructor's body uses it.
  const std::string path =
      LkPathUtils::child(LkPathUtils::getStandardFilePath("zorvaAppData"), "analytics.jsonl");
};

TEST_F(TalAnalyticsTest, ReportsOnlyOfPeopleWhoAllowItAndAsksThemOnce) {
  auto model = TalAnalytics::makeAnalyticsModel();
  auto look = [&](const char* screen) { send(model, "appStateAndChannel", {"Library", screen}); };
  EXPECT_EQ(shown(model), "true");
  look("unasked");
  send(model, "userOptIn", {true});
  look("allowed");
  auto again = TalAnalytics::makeAnalyticsModel();
  EXPECT_EQ(shown(again), "false");
  again->close();
  device.reachability().set("unreachable");
  send(model, "userOptIn", {false});
  look("refused");
  auto settings = TalSettings::mainSettingsModel();
  outcomeOf(ZuUserSettings::addToPendingUploadCountP(*user, catalogId, 1));
  EXPECT_THAT(shown(settings), testing::HasSubstr("valueTitle = \"Off\""))
      << "whatever else changes of the account";
  settings->close();
  device.reachability().set("wifi");
  again = TalAnalytics::makeAnalyticsModel();
  // False means only that there is no need to ask, not that reports are allowed.
  EXPECT_EQ(shown(again), "false");
  look("refused before, though the account didn't hear of it");
  again->close();
  // The first choice reaches the account late, and the second one doesn't reach it at all.
  cloud.faults().add({.path = "*/settings", .times = 1, .delay = 5});
  send(model, "userOptIn", {true});
  cloud.faults().add({.path = "*/settings", .times = 1, .answer = HttpResponse{.status = 400}});
  send(model, "userOptIn", {false});
  // This outlasts the delay of 5 seconds. When the late true has been sent, `sendChoiceP` finds
  // false in the preference and keeps the unsent mark, so the refusal still wins over the account.
  world.runFor(10);
  again = TalAnalytics::makeAnalyticsModel();
  EXPECT_EQ(shown(again), "false");
  look("refused after it was allowed");
  const std::string reported = LkFileUtils::readFile(path)[0].toText();
  EXPECT_THAT(reported, testing::HasSubstr("allowed"));
  // Both checks are needed, as the name of the last refused screen contains "allowed" too.
  EXPECT_THAT(reported, testing::Not(testing::ContainsRegex("unasked|refused")));
  model->close();
  again->close();
}

}  // namespace
}  // namespace talvo
