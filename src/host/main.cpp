// The program `talvo`: runs scripts, or lets a person use the running app at a prompt.

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>

#include "core/Contains.h"
#include "core/HxTimer.h"
#include "core/ModuleRegistry.h"
#include "host/Host.h"
#include "host/LibraryCommands.h"
#include "host/LintCommand.h"
#include "host/PictureEditor.h"
#include "host/PromptHistory.h"
#include "host/Questions.h"
#include "host/SelfTestCommand.h"
#include "host/ServiceCommand.h"
#include "host/SignIn.h"
#include "host/Terminal.h"
#include "models/Models.h"
#include "tools/prompt/Prompt.h"
#include "tools/script/ScriptModules.h"
#include "util/LkPathUtils.h"

namespace talvo {
namespace {

constexpr const char* kUsage = R"(Talvo is the logic of a photo library.

  talvo                        starts a prompt, which help() explains
  talvo FILE [ARGUMENT...]     runs a script; - is standard input
  talvo -e CODE                runs a line of code, and prints the result
  talvo service [PORT]         runs the cloud service for other programs on this machine
  talvo lint FILE...           finds faults in scripts without running them
  talvo selftest [TEST...]     checks that this machine has what the app needs; changes no library

Options, before all others:
  --data FOLDER                keeps all data in this folder
  --phone FOLDER               acts as a phone whose photo library is this folder
)";

struct Arguments {
  std::optional<std::string> data;
  std::optional<std::string> phone;
  std::optional<std::string> line;
  std::optional<std::string> file;
  std::vector<std::string> rest;  // for the script
  enum class Command : uint8_t { none, lint, selftest, service } command = Command::none;
};

using Command = Arguments::Command;

Arguments readArguments(int count, char** arguments) {
  Arguments result;
  int i = 1;
  for (; i < count; i++) {
    std::string argument = arguments[i];
    if (argument != "--data" && argument != "--phone" && argument != "-e") break;
    if (++i == count || !*arguments[i]) throw Error("Expected a value after " + argument);
    auto& option = argument == "-e"       ? result.line
                   : argument == "--data" ? result.data
                                          : result.phone;
    option = arguments[i];
  }
  if (i == count) return result;
  if (result.line) throw Error("Expected one line of code after -e; put it in quotes");
  result.file = arguments[i];
  if (result.file->starts_with("-") && *result.file != "-")
    throw Error("There is no option " + *result.file + "; talvo --help lists them");
  // A plain word is a command. A script is given as a path, such as ./word or word.lua.
  const std::map<std::string, Command> commands{
      {"lint", Command::lint}, {"selftest", Command::selftest}, {"service", Command::service}};
  if (auto command = commands.find(*result.file); command != commands.end()) {
    result.command = command->second;
    result.file.reset();
  } else if (result.file->find_first_of("./-") == std::string::npos) {
    throw Error("There is no command " + *result.file + "; to run a script, write ./" +
                *result.file);
  }
  while (++i < count) {
    const std::string& argument = result.rest.emplace_back(arguments[i]);
    if (argument == "--data" || argument == "--phone")  // a script would run with the usual data
      throw Error("Put " + argument + " FOLDER before all else");
  }
  return result;
}

std::string readText(std::istream& input, const std::string& name) {
  std::string text(std::istreambuf_iterator<char>(input), {});
  if (!input || input.bad()) throw Error(name + " can't be read");
  return text;
}

/// Lets a script `require` others in its folder. Does nothing if this folder is inside the app's
/// data folder: files there may come from elsewhere, and must not be run.
void addScriptsBeside(const std::string& file, ModuleRegistry& registry) {
  namespace fs = std::filesystem;
  fs::path folder = fs::weakly_canonical(file).parent_path();
  fs::path data = fs::weakly_canonical(LkPathUtils::getStandardFilePath("zorvaAppData"));
  if (!fs::relative(folder, data).string().starts_with("..")) return;
  ScriptModules::addScripts(registry, folder);
}

/// Returns the folder of a script file, or else the working folder.
std::string folderOf(const std::optional<std::string>& script) {
  namespace fs = std::filesystem;
  return script && *script != "-" ? fs::weakly_canonical(*script).parent_path().string()
                                  : fs::current_path().string();
}

class Session {
  static constexpr double kHintDelay = 5;  // seconds until the prompt says that it is still at work

 public:
  Session(Terminal& terminal, Universe& universe, Questions& questions)
      : terminal_(terminal), universe_(universe), questions_(questions) {}

  /// Runs the event loop until the promise has resolved. Returns false if the promise failed, after
  /// printing the reason, or if Ctrl-C was pressed.
  bool run(const AnyPromise& promise) {
    ActionSlot wanted;
    promise->whenResolvedDo([] {})->attachTo(wanted);
    auto isOver = [&] { return promise->isResolved(); };
    bool isWell = true;
    while (isWell && !isOver()) {
      HxTimer::Alarm hint;
      if (isTalking_)
        hint = HxTimer::alarmAfter(
            kHintDelay, [this] { terminal_.print({"(still running; Ctrl-C stops it)"}); });
      isWell = terminal_.runUntil(universe_, [&] { return isOver() || questions_.isAnyOpen(); });
      if (isWell && questions_.isAnyOpen()) questions_.answerNext(terminal_, universe_);
    }
    if (!isWell || terminal_.isInterrupted()) return false;
    if (promise->outcome().isData()) return true;
    terminal_.report(promise->outcome().message());
    terminal_.print({});
    return false;
  }

  void talk(Prompt& prompt) {
    terminal_.print(
        {"Talvo, the logic of a photo library. Type help() for help, and Ctrl-D to end."});
    LineEditor::Rules rules = prompt.rules();
    rules.history = PromptHistory::read();
    LineEditor editor(std::move(rules));
    isTalking_ = true;
    while (!terminal_.hasEnded() && !editor.hasEnded()) {
      auto text = terminal_.readText(universe_, editor);
      if (!text) continue;  // Ctrl-C may have been meant for what has just finished
      constexpr std::string_view kGoodbyes[] = {"exit", "exit()", "quit", "quit()"};
      if (contains(kGoodbyes, *text)) break;
      if (*text == "help" || text->starts_with("help ")) text = "help(" + text->substr(4) + ")";
      if (!run(prompt.evaluateP(*text)) && terminal_.isInterrupted()) terminal_.print({"Stopped"});
    }
    PromptHistory::store(editor.history());
  }

 private:
  Terminal& terminal_;
  Universe& universe_;
  Questions& questions_;
  bool isTalking_ = false;
};

int statusOf(bool isWell, Terminal& terminal) {
  return isWell ? 0 : terminal.isInterrupted() ? Terminal::kInterrupted : 1;
}

/// What to run: a script, or one line as typed at the prompt. With neither, a person types lines.
struct Input {
  std::optional<Script> script;
  std::optional<std::string> line;
};

Input readInput(const Arguments& arguments, const Terminal& terminal) {
  Input input{.script = {}, .line = arguments.line};
  if (arguments.file && *arguments.file != "-") {
    if (std::filesystem::is_directory(*arguments.file))
      throw Error(*arguments.file + " is a folder, not a script");
    if (!std::filesystem::exists(*arguments.file))
      throw Error("There is no file " + *arguments.file);
    std::ifstream file(*arguments.file);
    input.script = {readText(file, *arguments.file), LkPathUtils::leafName(*arguments.file)};
  } else if (arguments.file) {
    input.script = {readText(std::cin, "Standard input"), "stdin"};
  } else if (!input.line && arguments.command == Command::none && !terminal.isInteractive()) {
    input.line = readText(std::cin, "Standard input");
  }
  return input;
}

/// Runs the input, or lines that a person types, with all functions of the prompt. Returns the
/// program's exit status.
int runInput(Terminal& terminal, Universe& universe, const Arguments& arguments, Input input) {
  ModuleRegistry& modules = universe.process().modules();
  if (arguments.file && *arguments.file != "-") addScriptsBeside(*arguments.file, modules);
  ScriptModules::addScripts(modules, LkPathUtils::getStandardFilePath("Resources"));
  ScriptEngine::current().stopWhen([&] { return terminal.isInterrupted(); });
  Questions questions;
  auto print = [&](auto& lines, auto& topic) { terminal.print(lines, topic); };
  auto commands =
      SignIn::commands([&](auto& text, bool isSecret) { return questions.askP(text, isSecret); });
  std::ranges::move(LibraryCommands::commands(print, folderOf(arguments.file)),
                    std::back_inserter(commands));
  commands.push_back(PictureEditor::command());
  auto models = make<HxModels>(make<HxWorkerThread>(Models::kWorker));
  auto loading = LibraryCommands::enablePictureLoading(*models);
  auto failures = LibraryCommands::printErrors(print);
  auto prompt = make<Prompt>(Prompt::Setup{
      .makers = Models::list(),
      .models = models,
      .print = print,
      .form =
          [&] {
            return ReadableForm{terminal.columns(), terminal.colours()};
          },
      .commands = commands,
      .showsChanges = !input.script && !input.line,
  });

  Session session(terminal, universe, questions);
  bool isWell = true;
  if (input.script) {
    for (const std::string& argument : arguments.rest) input.script->arguments.push(argument);
    isWell = session.run(ScriptEngine::current().runP(*input.script));
  } else if (arguments.command == Command::lint) {
    isWell = LintCommand::run(terminal, arguments.rest);
  } else if (input.line) {
    isWell = session.run(prompt->evaluateP(*input.line));
  } else {
    session.talk(*prompt);
  }
  int status = statusOf(isWell, terminal);
  loading->close();
  failures->close();
  prompt->close();
  terminal.restore();  // so that Ctrl-C ends what workers still do
  return status;
}

int run(const Arguments& arguments) {
  Terminal terminal;
  Input input = readInput(arguments, terminal);

  auto phone = arguments.phone;
  if (phone && !std::filesystem::is_directory(*phone)) throw Error("There is no folder " + *phone);
  if (phone) phone = std::filesystem::canonical(*phone).string();
  auto data = arguments.data;
  std::optional<LintCommand::DataFolder> emptyFolder;
  if (arguments.command == Command::lint) data = emptyFolder.emplace().path();
  std::optional<SelfTestCommand::DataFolder> ownFolder;
  if (arguments.command == Command::selftest) data = ownFolder.emplace(arguments.data).path();
  std::optional<Host> host;
  try {
    host.emplace(Host::Options{
        .data = data,
        .photoLibrary = phone,
        .print = [&](std::string_view line) { terminal.report(line); },
        // Debug mode reports objects that a test didn't close. Only developers name tests.
        .debug = ownFolder && !arguments.rest.empty()});
  } catch (const Error& error) {
    throw Error(error.message() + "; --data FOLDER uses another folder");
  }
  Universe universe(host->process(), "main", [&] { terminal.wake(); });
  Universe::Entered entered(universe);
  host->start();
  terminal.print({});  // shows the debugger's address before a script can hang
  if (arguments.command == Command::service) {
    ServiceCommand::run(terminal, universe, arguments.rest);
    return 0;
  }
  if (arguments.command == Command::selftest)
    return statusOf(SelfTestCommand::run(terminal, universe, arguments.rest), terminal);
  return runInput(terminal, universe, arguments, std::move(input));
}

}  // namespace
}  // namespace talvo

int main(int count, char** arguments) {
  try {
    const std::string_view first = count > 1 ? arguments[1] : "";
    if (first == "--help" || first == "-h" || first == "help") {
      std::fputs(talvo::kUsage, stdout);
      return 0;
    }
    return talvo::run(talvo::readArguments(count, arguments));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
