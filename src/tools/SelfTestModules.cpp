#include "tools/SelfTestModules.h"

#include "tools/HxAsyncTestCase.h"
#include "tools/HxLuaTestLoader.h"
#include "tools/HxLuaTestRunner.h"
#include "tools/HxTestMetrics.h"
#include "tools/ScriptMethods.h"
#include "tools/WinRTProjectTest.h"

namespace talvo {

namespace {

constexpr double kSecondsForSteps = 2;

void addTestObject(Module& module) {
  using Test = LkLuaTestCase;
  method(module, "log", &Test::log);
  method(module, "waitForTestToFinish", &Test::waitForTestToFinish);
  method(module, "notifyTestDidSucceed", &Test::notifyTestDidSucceed);
  method(module, "notifyTestDidFail", [](Ref<Test> test, std::optional<std::string> message) {
    test->notifyTestDidFail(message.value_or("It says no more"));
  });
  method(module, "expectFailure", &Test::expectFailure);
  method(module, "testName", [](Ref<Test> test) { return test->testName(); });
  method(module, "luaClassName", [](Ref<Test> test) { return test->luaClassName(); });
}

void addSteps(Module& module) {
  using Case = HxAsyncTestCase;
  method(module, "make", [](Ref<LkLuaTestCase> test, std::optional<double> timeout) {
    return make<Case>(test, timeout.value_or(kSecondsForSteps));
  });
  method(module, "waitFor", &Case::waitFor);
  method(module, "onDataE", &Case::onDataE);
  method(module, "whenResolvedDo", &Case::whenResolvedDo);
  method(module, "continueWhenValueMatches", &Case::continueWhenValueMatches);
  method(module, "continueWhenValueMatchesFunction", &Case::continueWhenValueMatchesFunction);
  method(module, "continueWhenValueMatchesError", &Case::continueWhenValueMatchesError);
  method(module, "verbose", &Case::verbose);
}

void addRunner(Module& module) {
  using Runner = HxLuaTestRunner;
  method(module, "make", [](std::string_view testModule, std::optional<std::string> coverage) {
    return make<Runner>(testModule, coverage);
  });
  method(module, "listTests", &Runner::listTests);
  method(module, "setUp", &Runner::setUp);
  method(module, "runTest", &Runner::runTest);
  method(module, "tearDown", &Runner::tearDown);
  method(module, "close", &Closeable::close);
}

void addMetrics(Module& module) {
  method(module, "populateTestMetrics",
         [](Ref<LkLuaTestCase> test) { return HxTestMetrics::populateTestMetrics(*test); });
  method(module, "writeTestMetrics", orFail(HxTestMetrics::writeTestMetrics));
}

}  // namespace

void SelfTestModules::addTo(ModuleRegistry& registry) {
  HxLuaTestLoader::addTo(registry);
  registry.add("LkLuaTestCase", addTestObject);
  registry.add("HxAsyncTestCase", addSteps);
  registry.add("LkReactiveTestCase", [](Module& module) {
    method(module, "make", [](Ref<LkLuaTestCase> test, std::optional<double> timeout) {
      return LkReactiveTestCase(test, timeout.value_or(kSecondsForSteps));
    });
  });
  registry.add("HxLuaTestRunner", addRunner);
  registry.add("HxTestMetrics", addMetrics);
  WinRTProjectTest::addTo(registry);
  registry.add("sample", [](Module& module) { module.value = "Hello, world!"; });
}

}  // namespace talvo
