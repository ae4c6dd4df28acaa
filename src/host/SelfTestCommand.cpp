#include "host/SelfTestCommand.h"

#include <cstdlib>
#include <filesystem>

#include "core/ModuleRegistry.h"
#include "platform/linux/LinuxFolders.h"
#include "tools/coverage/DumpCoverage.h"
#include "tools/coverage/ObLuaCoverage.h"
#include "tools/prompt/ScreenText.h"
#include "tools/script/ScriptEngine.h"
#include "tools/script/ScriptModules.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::SelfTestCommand {

namespace fs = std::filesystem;

DataFolder::DataFolder(const std::optional<std::string>& data) {
  const LinuxFolders folders{.environment = std::getenv, .app = {}, .language = {}, .data = data};
  const fs::path users = folders.find().paths["zorvaAppData"];
  path_ = users / "selftest";
  fs::create_directories(path_);
  OwnedFolder owned(path_);
  for (const auto& left : fs::directory_iterator(path_)) fs::remove_all(left);  // of a killed run
  for (const char* settings : {"config.lua", "config.lua.txt", "config-kernel.lua"})
    if (fs::exists(users / settings)) fs::copy_file(users / settings, fs::path(path_) / settings);
}

DataFolder::~DataFolder() {
  std::error_code ignored;
  fs::remove_all(path_, ignored);
}

bool run(Terminal& terminal, Universe& universe, const std::vector<std::string>& arguments) {
  ModuleRegistry& modules = universe.process().modules();
  const std::string scripts =
      LkPathUtils::child(LkPathUtils::getStandardFilePath("Resources"), "selftests");
  ScriptModules::addScripts(modules, scripts);
  Script script{
      .text = LkFileUtils::readFile(scripts + "/selftest.lua").valuesOrThrow()[0].toText(),
      .name = "selftest.lua"};
  for (const std::string& argument : arguments) {
    // A path names a script with tests of the developer's own.
    if (argument.ends_with(".lua")) {
      if (!fs::exists(argument)) throw Error("There is no file " + argument);
      ScriptModules::addScripts(modules, fs::canonical(argument).parent_path());
    }
    script.arguments.push(argument);
  }

  std::optional<std::string> coverage;
  if (arguments.size() > 1 && arguments[0] == "--coverage") {
    coverage = arguments[1];
    ObLuaCoverage::start(universe.process());
  }
  ScriptEngine& engine = ScriptEngine::current();
  engine.stopWhen([&] { return terminal.isInterrupted(); });
  engine.setGlobal(
      "print", Function([&](std::string_view text) { terminal.print(ScreenText::linesOf(text)); }));
  AnyPromise tests = engine.runP(std::move(script))->runUntilDoneP();
  const bool isOver = terminal.runUntil(universe, [&] { return tests->isResolved(); });
  terminal.restore();  // so that Ctrl-C ends what tests still do
  if (!isOver) return false;
  if (coverage) SetupCoverage::dumpCoverage(*coverage).valuesOrThrow();
  if (!tests->outcome().isData()) terminal.print(ScreenText::linesOf(tests->outcome().message()));
  return tests->outcome().isData();
}

}  // namespace talvo::SelfTestCommand
