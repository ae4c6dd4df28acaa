#include "tools/selftest/HxAsyncTestCase.h"

#include "reactive/LkReactiveTimer.h"
#include "tools/selftest/SelfTestFixture.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class HxAsyncTestCaseTest : public SelfTestFixture {
 protected:
  HxAsyncTestCaseTest() {
    device.process().modules().onThreadStart([] {
      auto& engine = ScriptEngine::current();
      engine.setGlobal("resolvedP", Function([](std::string_view status, Args values) {
                         return LkPromises::resolvedPromiseP(Outcome(status, values));
                       }));
      // A value each second, the first after one.
      engine.setGlobal("countB", Function([] { return countE()->holdB(0); }));
      engine.setGlobal("countE", Function(countE));
      engine.setGlobal("failingE", Function([] {
                         return countE()->mapE([](int) -> int { throw Error("Oops"); });
                       }));
    });
  }
  static Event countE() {
    return LkReactiveTimer::repeatingE(0.4)
        ->accumulateE([](int number) { return number + 1; }, 0)
        ->takeE(3);
  }

  /// Runs a test with these steps, and returns its outcome.
  std::string run(const std::string& steps) {
    return runBody("require 'HxAsyncTestCase' HxAsyncTestCase.make(test)" + steps);
  }
};

TEST_F(HxAsyncTestCaseTest, ContinuesWhenStepsAreOver) {
  const char* const cases[] = {
      "",
      ":waitFor(0.5)",
      ":waitFor(function() return 0.5 end):waitFor(afterDelayP(1))",
      // The outcome of a promise is compared with its status. A plain value counts as a promise
      // with data.
      ":waitFor(function() return resolvedP('data', 1, 'x') end)"
      ":continueWhenValueMatches('data', 1, 'x')",
      ":waitFor(function() return resolvedP('data', 1, 'x') end)"
      ":continueWhenValueMatches('data', ':ignore:', ':*:')",
      ":waitFor(resolvedP('error', 'Oops')):continueWhenValueMatches('error', 'Oops')",
      ":waitFor(function() return 'plain' end):continueWhenValueMatches('data', 'plain')",
      ":waitFor(function() return {a = {1}} end):continueWhenValueMatches('data', {a = {1}})",
      ":waitFor(resolvedP('data', 2)):continueWhenValueMatchesFunction("
      "function() return 'data', 2 end)",
      // A behaviour can change to the expected value later.
      ":waitFor(countB):continueWhenValueMatches(0):waitFor(countB):continueWhenValueMatches(2)",
      ":waitFor(countE):continueWhenValueMatches(1):waitFor(countE)",
      ":waitFor(failingE):continueWhenValueMatchesError('Oops'):waitFor(0.1)",
  };
  for (const char* steps : cases) EXPECT_THAT(run(steps), StartsWith("data, ")) << steps;
}

TEST_F(HxAsyncTestCaseTest, FailsInWordsThatTellWhy) {
  const std::pair<const char*, const char*> cases[] = {
      {":waitFor(function() return resolvedP('data', 1, 'x') end)"
       ":continueWhenValueMatches('data', 1)",
       "Wrong number of results: Expected 2 got 3 : data, 1, x"},
      {":waitFor(resolvedP('data', {1})):continueWhenValueMatches('data', {2})",
       "Result mismatch at position 2: actual data {\n\t1,\n}\nexpected data {\n\t2,\n}\n"},
      {":waitFor(countE):continueWhenValueMatches(2)",
       "Result mismatch at position 1: actual 1\nexpected 2\n"},
      {":waitFor(countB):continueWhenValueMatches('never')",
       "The test didn't finish within 2 seconds"},
      {":waitFor(resolvedP('error', 'Oops'))",
       "promise node failed with status = error and message = Oops"},
      {":waitFor(failingE)", "reactive node from step 1 failed with message Oops"},
      {":waitFor(0.1)\n:waitFor(function() error('Oops') end)",
       "step 2 failed to generate new node with message CaseTest.lua:2: Oops"},
      {":waitFor(function() end)",
       "step 1 failed to generate new node with message :waitFor at this step returned nil"},
      {":waitFor(countE):onDataE(function(n) if n == 2 then error('Two', 0) end end)", "Two"},
      {":waitFor(countE):whenResolvedDo(print)",
       "whenResolvedDo can only operate on Promise nodes"},
      // The test's own functions can end it.
      {":waitFor(resolvedP('data', 1)):continueWhenValueMatches('data', 1)"
       ":whenResolvedDo(function() test:notifyTestDidFail('Early') end)",
       "Early"},
      {":waitFor(function() test:notifyTestDidFail('Earlier') return countE() end):onDataE(print)",
       "Earlier"},
      {":waitFor(nil)", "CaseTest.lua:1: waitFor was given no step"},
      {":verbose():onDataE(print)", "CaseTest.lua:1: There is no step yet; add one with waitFor"},
      // A promise that nobody uses makes the test fail, even if the values are right.
      {":waitFor(function() afterDelayP(9) return 'x' end):continueWhenValueMatches('data', 'x')",
       "One or more promises or promise actions were left in limbo: Failing test"},
  };
  for (auto& [steps, message] : cases)
    EXPECT_THAT(run(steps), StartsWith(std::string("error, ") + message + ", ")) << steps;
}

TEST_F(HxAsyncTestCaseTest, EndsWithItsTest) {
  add("A", R"(
    require "HxAsyncTestCase"
    local seen = {}
    return {
      test1 = function(test)
        HxAsyncTestCase.make(test, 0.5):waitFor(countE):onDataE(function(n) seen[#seen + 1] = n end)
      end,
      test2 = function(test) wait(afterDelayP(2)) test:log(table.concat(seen, " ")) end,
    })");
  auto runner = make<HxLuaTestRunner>("A");
  EXPECT_THAT(outcomeOf(runner->runTest("test1")),
              HasSubstr("The test didn't finish within 0.5 seconds"));
  EXPECT_EQ(outcomeOf(runner->runTest("test2")), "data, 1");
  runner->close();
}

TEST_F(HxAsyncTestCaseTest, AnOlderNameIsStillThere) {
  EXPECT_THAT(runBody("require 'LkReactiveTestCase' LkReactiveTestCase.make(test):waitFor(0.1)"),
              StartsWith("data, "));
  EXPECT_THAT(device.printed(),
              testing::Contains(HasSubstr("Deprecated API LkReactiveTestCase called via")));
}

}  // namespace
}  // namespace talvo
