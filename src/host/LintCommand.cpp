#include "host/LintCommand.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "tools/lint/LkLuaDecompiler.h"
#include "tools/prompt/ScreenText.h"
#include "util/LkFileUtils.h"
#include "util/LkPathUtils.h"

namespace talvo::LintCommand {

namespace fs = std::filesystem;

DataFolder::DataFolder() : path_(fs::temp_directory_path() / "talvo-lint-XXXXXX") {
  if (!mkdtemp(path_.data()))
    throw Error("The folder " + path_ +
                " can't be created: " + std::generic_category().message(errno));
}

DataFolder::~DataFolder() {
  std::error_code ignored;
  fs::remove_all(path_, ignored);
}

bool run(Terminal& terminal, const std::vector<std::string>& files) {
  if (files.empty()) throw Error("Expected a file to check");
  const std::vector<std::string> globals = ScriptEngine::current().globalNames();
  auto isAllowed = [&](const std::string& name) {
    return std::ranges::binary_search(globals, name);
  };
  bool isWell = true;
  auto report = [&](const std::string& line) {
    terminal.print(ScreenText::linesOf(line));
    isWell = false;
  };
  for (const std::string& file : files) {
    const Outcome text = LkFileUtils::readFile(fs::absolute(file));
    if (!text.isData()) {
      report(text.message());
      continue;
    }
    // Name the script without its folders: messages of the compiler shorten long names.
    const std::string name = LkPathUtils::leafName(file);
    const Script script{std::string(text[0].text()), name};
    try {
      auto warnings = LkLuaDecompiler::findSeriousWarningsInLuaSource(script, isAllowed);
      std::ranges::copy(LkLuaDecompiler::findWarningsInLuaSource(script),
                        std::back_inserter(warnings));
      // A method defined with a colon always has the parameter `self`, used or not.
      std::erase_if(warnings, [](const ScriptWarning& warning) {
        return warning.kind == std::string_view("parameter") && warning.name == "self";
      });
      std::ranges::stable_sort(warnings, {}, &ScriptWarning::line);
      for (const ScriptWarning& warning : warnings)
        report(file + ":" + std::to_string(warning.line) + ": " +
               LkLuaDecompiler::describe(warning));
    } catch (const Error& error) {
      const std::string reason = error.message();
      report(reason.starts_with(name + ":") ? file.substr(0, file.size() - name.size()) + reason
                                            : file + ": " + reason);
    }
  }
  return isWell;
}

}  // namespace talvo::LintCommand
