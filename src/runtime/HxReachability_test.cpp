#include "runtime/HxReachability.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct HxReachabilityTest : sim::Simulated {};

TEST_F(HxReachabilityTest, AllWhoAskShareOneStatus) {
  Behavior first = HxReachability::hostIsReachableB("https://photos.example:8080/api");
  Behavior second = HxReachability::hostIsReachableB("https://photos.example:8080/api");
  EXPECT_EQ(first->valueNow(), "wifi");
  std::vector<std::string> seen;
  Behavior shown = second->onDataB([&](std::string_view status) { seen.emplace_back(status); });
  world.runUntilQuiet();
  device.reachability().set("wwan");
  device.reachability().set("wwan");
  world.runUntilQuiet();
  EXPECT_EQ(first->valueNow(), "wwan");
  EXPECT_THAT(seen, ElementsAre("wifi", "wwan"));

  first->close();
  device.reachability().set("unreachable");
  world.runUntilQuiet();
  EXPECT_EQ(seen.back(), "unreachable");
  EXPECT_EQ(HxReachability::hostIsReachableB("https://photos.example:8080/api")->valueNow(),
            "unreachable");
}

}  // namespace
}  // namespace talvo
