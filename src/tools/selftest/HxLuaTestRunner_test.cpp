#include "tools/selftest/HxLuaTestRunner.h"

#include "core/LkTableUtils.h"
#include "tools/selftest/SelfTestFixture.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class HxLuaTestRunnerTest : public SelfTestFixture {};

TEST_F(HxLuaTestRunnerTest, ListsTestsAndRunsWhatBelongsAroundThem) {
  add("AlbumTest", R"(
    local AlbumTest, helper, DISABLED_testFoo = {}, 1, 2
    for _, name in ipairs {"setUpClass", "setUp", "testB", "testA", "tearDown", "tearDownClass",
                           "DISABLED_testC", "latest"} do
      AlbumTest[name] = function(...) print(name, ...) end
    end
    return AlbumTest)");
  auto runner = make<HxLuaTestRunner>("AlbumTest", "/coverage");
  EXPECT_TRUE(LkTableUtils::deepEquals(testsOf(*runner), Table::list({"testA", "testB"})));
  EXPECT_EQ(outcomeOf(runner->setUp()), "data, true");
  EXPECT_EQ(outcomeOf(runner->runTest("testA")), "data, ");
  EXPECT_EQ(outcomeOf(runner->tearDown()), "data, true");
  EXPECT_THAT(device.printed(), ElementsAre("setUpClass", "setUp", "testA\tLkLuaTestCase",
                                            "tearDown\t/coverage", "tearDownClass\t/coverage"));
  runner->close();
}

TEST_F(HxLuaTestRunnerTest, TellsHowTestsEnd) {
  const std::pair<const char*, const char*> cases[] = {
      {"test:log('a') test:log(test:luaClassName() .. test:testName())", "data, aCaseTesttestIt"},
      {"error('Oops')", "error, CaseTest.lua:1: Oops, "},
      {"test:expectFailure() error('Oops')", "data, "},
      {"return afterDelayP(1)", "data, "},
      {"return afterDelayP(1):mapDataP(function() error('Late', 0) end)", "error, Late, "},
      {"wait(afterDelayP(1)) test:log('x') error('Then', 0)", "error, Then, x"},
      {"test:waitForTestToFinish(2)", "error, The test didn't finish within 2 seconds, "},
      {"wait(afterDelayP(1000))", "error, The test didn't finish within 30 seconds, "},
      // The first notification counts.
      {"test:notifyTestDidFail('A') test:notifyTestDidSucceed()", "error, A, "},
      {"test:waitForTestToFinish(2) test:notifyTestDidSucceed() error('Oops')", "data, "},
  };
  for (auto& [body, result] : cases) EXPECT_EQ(runBody(body), result) << body;
}

TEST_F(HxLuaTestRunnerTest, TellsWhatFailsAroundATest) {
  add("A",
      "return {setUp = function() error('No room', 0) end, testIt = function() print(1) end, "
      "tearDown = function() print(2) end}");
  EXPECT_EQ(runTest("A", "testIt"), "error, No room, ");
  EXPECT_THAT(device.printed(), ElementsAre("2"));
  add("B",
      "return {testIt = function() end, tearDown = function() "
      "wait(afterDelayP(1)) error('Still open', 0) end}");
  EXPECT_EQ(runTest("B", "testIt"), "error, Still open, ");
  add("C", "return +");
  EXPECT_EQ(runTest("C", "testIt"), "error, C.lua:1: unexpected symbol near '+'");
  EXPECT_EQ(runTest("B", "tearDown"), "error, B has no test tearDown");
}

TEST_F(HxLuaTestRunnerTest, RunsItsOwnTests) {
  auto runner = make<HxLuaTestRunner>("LkLuaTestCaseTest");
  const Table tests = testsOf(*runner);
  EXPECT_EQ(tests.length(), 3);
  for (const Value& test : tests.items())
    EXPECT_EQ(outcomeOf(runner->runTest(test.text())), "data, ") << test.text();
  EXPECT_THAT(device.printed(),
              testing::Contains(HasSubstr("LkLuaTestCaseTest.testTraceback\nstack")));
  runner->close();
}

}  // namespace
}  // namespace talvo
