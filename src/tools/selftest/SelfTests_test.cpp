/*
 * Runs the app's own self-tests on a simulated device, whose disk, service and network the cases
 * disturb one at a time. runTest and runBody return the outcome as text: "data, " stands for
 * success, and a failure carries its message. The last case runs a Lua body with two test peers
 * instead of a finished self-test.
 */
#include "docstore/DocStoreModules.h"
#include "service/ServiceAccess.h"
#include "tools/selftest/SelfTestFixture.h"

// Checks that the app's self-tests fail when they should, with the right message.

namespace talvo {
namespace {

using testing::HasSubstr;

class SelfTestsTest : public SelfTestFixture {
 protected:
  SelfTestsTest() {
    // Has to be provided before a test runs, and with the same address that device.serve gets
    // below, so that requests reach the simulated service.
    device.process().provide(std::make_shared<ServiceAccess>(ServiceAccess{kService, "", ""}));
  }
  static constexpr const char* kService = "https://photos.example";
};

TEST_F(SelfTestsTest, TellWhatIsWrongWithTheDisk) {
  EXPECT_EQ(runTest("DiskTest", "testKeepsWhatIsWritten"), "data, ");
  EXPECT_EQ(runTest("DiskTest", "testTakesNamesInAllLanguages"), "data, ");
  // Leaves room for 1 << 20 = 1048576, which is less than the test writes, so the test that passed
  // above now fails.
  device.disk().faults = {.room = 1 << 20};
  EXPECT_THAT(runTest("DiskTest", "testKeepsWhatIsWritten"), HasSubstr("the disk is full"));
}

TEST_F(SelfTestsTest, TellWhatIsWrongWithTheService) {
  auto test = [this] { return runTest("ServiceTest", "testAnswers"); };
  int status = 401;
  // The handler refers to the variable, so each assignment to status below changes the next answer
  // without serving again.
  device.serve(kService, [&](const HttpRequest&) { return HttpResponse{.status = status}; });
  // Even a refusal with 401 passes, because it shows that the service is there and answers.
  EXPECT_EQ(test(), "data, ");
  status = 503;
  EXPECT_THAT(test(), HasSubstr("is out of order: it answers 503"));
  status = 200;  // as from a network's login page, such as in a hotel
  EXPECT_THAT(test(), HasSubstr("Something else than the cloud service answers"));
  // The handler would still answer 200, yet the message is now about the network, so reachability
  // takes precedence over the answer.
  device.reachability().set("unreachable");
  EXPECT_THAT(test(), HasSubstr("No network leads to the cloud service at https://photos.example"));
}

TEST_F(SelfTestsTest, TellWhatIsWrongWithTheClock) {
  EXPECT_EQ(runTest("ClockTest", "testRunsEvenly"), "data, ");
  // The simulated clock shows 2021, and this program was built later.
  EXPECT_THAT(runTest("ClockTest", "testIsNotBehind"),
              HasSubstr("which is before this app was built"));
}

TEST_F(SelfTestsTest, CanPlayTheOtherSideOfASync) {
  // The body below loads its modules with require, so they have to be registered first.
  DocStoreModules::addTo(device.process().modules());
  // The first sync has to raise the peer's error, which pcall catches. The second receives one
  // document and continueFrom = 7, so the agent asks once more, with 7 as the argument that is
  // then checked. The count of 0 shows that a downloaded document isn't sent back.
  EXPECT_EQ(runBody(R"(
    require "HxSyncAgent"
    require "HxTestSyncPeer"
    local here, there = HxTestSyncPeer.make(), HxTestSyncPeer.make()
    local agent = HxSyncAgent.make(here:docStore(), there, "test")
    there:overrideNextChangedDocsPResponse("error", "offline")
    local isWell, reason = pcall(function() wait(agent:syncUntilDoneP()) end)
    assert(not isWell and tostring(reason):find "offline")
    there:overrideNextChangedDocsPResponse(
        "data", {{_id = "a", _timestamp = 1, x = 1}, continueFrom = 7})
    assert(wait(agent:syncUntilDoneP()) == true)
    assert(there:sinceArgToLastChangedDocsPCall() == 7)
    assert(there:countSendUpdatesPCalls() == 0)
    agent:close()
    here:close())"),
            "data, ");
}

}  // namespace
}  // namespace talvo
