#include "tools/selftest/SelfTestFixture.h"

namespace talvo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class LkTestUtilsTest : public SelfTestFixture {
 protected:
  std::string run(const std::string& text) {
    return outcomeOf(ScriptEngine::current().runP({.text = R"(
      local utils = require "LkTestUtils"
      local function add(a, b) return a + b end
      local function two() return 1, nil end
    )" + text}));
  }
};

TEST_F(LkTestUtilsTest, SaysWhatIsAsItShouldBe) {
  const std::pair<const char*, const char*> cases[] = {
      {"return utils.testResults(add, 1, 2)(3)", "data, true"},
      {"return utils.testResults(two)(1, nil)", "data, true"},
      {"return utils.testResults(function() return nil, 2, nil end)(nil, 2, nil)", "data, true"},
      {"return utils.testResults(two)(1)",
       "data, false, Wrong number of results: Expected 1 got 2"},
      {"return utils.testResults(add, 1, 2)(4)", "data, false, Result mismatch at position 1"},
      {"return utils.testResults(add, 1)(3)", "data, false, Function failed"},
      {"return utils.testFails(add, 1), utils.testFails(add, 1, 2)", "data, true, false"},
      {"utils.assertFails(add, 1)", "data"},
      {"utils.assertMatchArgs(1, nil)(1, nil)", "data"},
      {"utils.assertTableMatches({a = {1}}, {a = {1}})", "data"},
      {"utils.assertEquals 'sum' (3, nil) (3, nil)", "data"},
      {"local case = utils.functionTestCase utils.runFunctionTestCases(add, {"
       "case 'numbers' (1, 2) (3), case 'none' (1) (utils.Failure)})",
       "data"},
  };
  for (auto& [text, result] : cases) EXPECT_EQ(run(text), result) << text;
}

TEST_F(LkTestUtilsTest, FailsInWordsThatTellWhy) {
  const std::pair<const char*, const char*> cases[] = {
      {"utils.assertFails(add, 1, 2)", "Expected failure: stack traceback:"},
      {"utils.assertMatchArgs(1, 2)(1, 3)", "2 ~= 3 (argument 2): \nstack traceback:"},
      {"utils.assertMatchArgs(1)(1, nil)", "1 ~= 2 (argument count): \nstack traceback:"},
      {"utils.assertEquals 'sum' (3) (3, 4)", "sum: length mismatch"},
      {"utils.assertEquals 'sum' (3, 4) (3, 5)", "sum: value mismatch at 2"},
      {"utils.runFunctionTestCases(add, {utils.functionTestCase 'x' (1, 2) (4)})",
       "Test failed: x"},
      {"utils.runFunctionTestCases(add, {utils.functionTestCase 'x' (1, 2) (utils.Failure)})",
       "Test should have failed: x"},
  };
  for (auto& [text, message] : cases)
    EXPECT_THAT(run(text), StartsWith(std::string("error, ") + message)) << text;

  EXPECT_THAT(run("utils.assertTableMatches({1}, {2})"),
              HasSubstr("actual results table did not match expected table"));
  EXPECT_THAT(device.printed(), testing::Contains("\nactual: {\n\t1,\n}\n"));
  EXPECT_THAT(run("local function nest(n) return n > 0 and {nest(n - 1)} or 1 end "
                  "utils.assertTableMatches(nest(21), nest(21))"),
              HasSubstr("did not match"));
  EXPECT_THAT(run("utils.assertTableMatches(1, {})"), HasSubstr("takes two tables"));
  EXPECT_EQ(runBody("require 'LkTestUtils' LkTestUtils.assertEquals(test, 'sum')(3)(4)"),
            "error, sum: value mismatch at 1, "
            "Failed to match: sum\nExpected:\n - 3\nActual:\n - 4");
}

}  // namespace
}  // namespace talvo
