#pragma once

// For tests of the self-test runner: writes self-tests, and runs them on a simulated device.

#include <filesystem>

#include "core/ModuleRegistry.h"
#include "net/NetModules.h"
#include "platform/StandardFolders.h"
#include "reactive/HxTimer_promises.h"
#include "runtime/RuntimeModules.h"
#include "testing/Simulated.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptModules.h"
#include "tools/selftest/HxLuaTestRunner.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo {

class SelfTestFixture : public sim::Simulated {
 protected:
  SelfTestFixture() {
    ModuleRegistry& modules = device.process().modules();
    RuntimeModules::addTo(modules);
    NetModules::addTo(modules);
    ToolsModules::addTo(modules);
    auto folders = std::make_shared<StandardFolders>(device.disk().folders());
    folders->paths["Resources"] =
        std::filesystem::read_symlink("/proc/self/exe").parent_path() / "Resources";
    device.process().provide(folders);
    ScriptModules::addScripts(modules, scripts_);
    ScriptModules::addScripts(modules, folders->paths["Resources"] + "/selftests");
    // Each test module runs on its own worker, whose engine needs this function too.
    modules.onThreadStart(
        [] { ScriptEngine::current().setGlobal("afterDelayP", Function(HxTimer::afterDelayP)); });
  }

  void add(const std::string& module, std::string_view script) {
    ASSERT_TRUE(
        LkFileUtils::replaceFile(LkPathUtils::child(scripts_, module + ".lua"), script).isData());
  }

  Table testsOf(HxLuaTestRunner& runner) {
    Promise<Table> tests = runner.listTests();
    outcomeOf(tests);
    return tests->outcome()[0].table();
  }
  std::string runTest(std::string_view module, std::string_view test) {
    auto runner = make<HxLuaTestRunner>(module);
    std::string result = outcomeOf(runner->runTest(test));
    runner->close();
    world.runUntilQuiet();  // until the test's worker has ended
    return result;
  }
  /// Runs a self-test with this body, in which `test` is the test object.
  std::string runBody(const std::string& body) {
    add("CaseTest", "return {testIt = function(test) " + body + "\nend}");
    return runTest("CaseTest", "testIt");
  }

 private:
  const std::string scripts_ = LkPathUtils::getStandardFilePath("temp");
};

}  // namespace talvo
