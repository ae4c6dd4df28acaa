#include "runtime/diagnostics/HxAnalyticsService.h"

#include "core/LkTableUtils.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/diagnostics/AnalyticsFile.h"
#include "runtime/diagnostics/HxAnalyticsServiceImp.h"
#include "testing/Simulated.h"
#include "util/Json.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class HxAnalyticsServiceTest : public sim::Simulated {
 protected:
  HxAnalyticsServiceTest() {
    HxAnalyticsServiceImp::addTo(device.process().modules());
    device.process().provide<HxAnalyticsManager>(std::make_shared<AnalyticsFile>(path));
    auto info = std::make_shared<HxPlatformInfo>();
    info->isAndroid = info->isTablet = true;
    device.process().provide<HxPlatformInfo>(info);
  }

  /// Returns the lines that were written since the last call.
  std::vector<std::string> takeLines() {
    world.runUntilQuiet();
    std::string text = LkFileUtils::readFile(path)[0].toText();
    std::vector<std::string> lines;
    for (size_t end; (end = text.find('\n', read_)) != text.npos; read_ = end + 1)
      lines.push_back(text.substr(read_, end - read_));
    return lines;
  }

  const std::string path =
      LkPathUtils::child(LkPathUtils::getStandardFilePath("zorvaAppData"), "analytics.jsonl");

 private:
  size_t read_ = 0;
};

TEST_F(HxAnalyticsServiceTest, ReportsPageViewsAndEvents) {
  // The service hasn't been started yet, so this is ignored.
  EXPECT_EQ(outcomeOf(HxAnalyticsService::send(
                Table{{"eventName", "early"}, {"deviceOrientation", "upside down"}})),
            "data, true");
  EXPECT_EQ(outcomeOf(HxAnalyticsService::enableTracking("yes")), "data, true");
  HxAnalyticsService::storeAppStateData("plan", "free");
  EXPECT_EQ(outcomeOf(HxAnalyticsService::initP({{"account", "tests"}})), "data, true");

  HxAnalyticsService::send(Table{{"appState", "album"}, {"channel", "library"}, {"count", 3}});
  std::vector<std::string> lines = takeLines();
  ASSERT_EQ(lines.size(), 1);
  Table page = Json::to_value(lines[0]).table();
  EXPECT_EQ(page["appState"], "album");
  EXPECT_EQ(page["channel"], "library");
  Table data{{"count", "3"},
             {"plan", "free"},
             {"deviceClass", "tablet"},
             {"currentlyUsedDevice", "android"},
             {"appPlatform", "Android"},
             {"locale", "en-US"},
             {"language", "en"},
             {"dayPart", "2021-01-01T00:00:00Z"},
             {"pageView", "yes"}};
  EXPECT_TRUE(LkTableUtils::deepEquals(page["data"], data, 10, true));

  HxAnalyticsService::send(
      Table{{"eventName", "share"}, {"photos", 2.5}, {"deviceOrientation", "portrait"}});
  HxAnalyticsService::send(Table{{"eventName", "open"}, {"appState", "photo"}});
  lines = takeLines();
  ASSERT_EQ(lines.size(), 3);
  EXPECT_EQ(lines[0],
            R"({"data":{"deviceOrientation":"portrait","photos":"2.5"},"eventName":"share",)"
            R"("time":"2021-01-01T00:00:00Z"})");
  EXPECT_EQ(Json::to_value(lines[1]).table()["data"].table()["deviceOrientation"], "portrait");
  EXPECT_EQ(lines[2], R"({"data":{},"eventName":"open","time":"2021-01-01T00:00:00Z"})");

  EXPECT_EQ(outcomeOf(HxAnalyticsService::enableTracking("yes")),
            "error, HxAnalyticsService.enableTracking: enable must be a boolean");
  HxAnalyticsService::enableTracking(false);
  HxAnalyticsService::send(Table{{"eventName", "private"}});
  EXPECT_THAT(takeLines(), IsEmpty());
}

TEST_F(HxAnalyticsServiceTest, KeepsOnlyWhatWasReportedLately) {
  for (int start = 0; start < 2; start++) {
    HxAnalyticsService::initP(Table());
    for (int i = 0; i < 15; i++)
      HxAnalyticsService::send(
          Table{{"eventName", "day " + std::to_string(i)}, {"more", std::string(100000, 'x')}});
    world.runUntilQuiet();
  }
  std::string now = LkFileUtils::readFile(path)[0].toText();
  std::string before = LkFileUtils::readFile(path + ".before")[0].toText();
  EXPECT_LT(now.size() + before.size(), 2000001U);
  EXPECT_THAT(now, testing::HasSubstr("day 14"));
  EXPECT_THAT(before + now, testing::HasSubstr("day 5"));
}

TEST_F(HxAnalyticsServiceTest, GoesOnWhenTheDiskFailsWhileItBeginsANewFile) {
  HxAnalyticsService::initP(Table());
  auto report = [this](const char* name) {
    return outcomeOf(
        HxAnalyticsService::send(Table{{"eventName", name}, {"more", std::string(400000, 'x')}}));
  };
  report("first");
  report("second");
  device.disk().faults = {.worksFor = 1, .failsFor = 1};
  report("lost");
  EXPECT_EQ(report("third"), "data, true");
  EXPECT_THAT(LkFileUtils::readFile(path)[0].toText(), testing::HasSubstr("third"));
  EXPECT_THAT(LkFileUtils::readFile(path + ".before")[0].toText(), testing::HasSubstr("second"));
}

TEST_F(HxAnalyticsServiceTest, FollowsBehavioursUntilTheirKeyIsStoredAgain) {
  HxAnalyticsService::initP(Table());
  VariableBehavior plan = LkReactive::variableB("free");
  HxAnalyticsService::storeAppStateDataB("plan", plan);
  auto reportedPlan = [&] {
    HxAnalyticsService::send(Table{{"appState", "home"}});
    return Json::to_value(takeLines().back()).table()["data"].table()["plan"].toText();
  };
  EXPECT_EQ(reportedPlan(), "free");
  plan->set("family");
  EXPECT_EQ(reportedPlan(), "family");
  HxAnalyticsService::storeAppStateData("plan", "none");
  plan->set("free");
  EXPECT_EQ(reportedPlan(), "none");
}

TEST_F(HxAnalyticsServiceTest, ReportsHowPromisesEnd) {
  HxAnalyticsService::initP(Table());
  const Table records{{"data", Table{{"eventName", "done"}}},
                      {"canceled", Table{{"eventName", "stopped"}}}};
  auto pass = [&](Outcome outcome) {
    return outcomeOf(
        HxAnalyticsService::sendAnalyticsP(LkPromises::resolvedPromiseP(outcome), records));
  };
  EXPECT_EQ(pass(Outcome::data("foo")), "data, foo");
  EXPECT_EQ(pass(Outcome::error("bad")), "error, bad");
  EXPECT_EQ(pass(Outcome::canceled()), "canceled");
  HxAnalyticsService::sendFromNative(Value(Table{{"eventName", "native"}}));
  HxAnalyticsService::sendFromNative(Value("old style"));
  EXPECT_EQ(outcomeOf(HxAnalyticsService::send("old style")), "data, nil");
  std::vector<std::string> names;
  for (const std::string& line : takeLines())
    names.push_back(Json::to_value(line).table()["eventName"].toText());
  EXPECT_THAT(names, ElementsAre("done", "stopped", "native"));
}

/// Whoever should have resolved a promise.
struct Undone final : ModuleState {
  void releaseObjects() override { work = nullptr; }
  Ref<LkPromiseResolver> work;
};

TEST_F(HxAnalyticsServiceTest, LetsAThreadEndWithWorkUndone) {
  auto [promise, resolver] = LkPromises::promiseP();
  universe.state<Undone>().work = resolver;
  resolver = nullptr;
  HxAnalyticsService::sendAnalyticsP(promise, {{"canceled", Table{{"eventName", "stopped"}}}})
      ->runUntilDone();
  promise = nullptr;
  HxAnalyticsService::initP(Table());
  EXPECT_THAT(device.end(), IsEmpty());
}

}  // namespace
}  // namespace talvo
