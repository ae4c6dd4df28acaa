// The program `talvo`: opens the logic's models from the command line.

#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <iostream>
#include <vector>

#include "host/Host.h"
#include "host/Shell.h"
#include "host/Terminal.h"
#include "kernel/NyConfiguration.h"
#include "runtime/HxDiagnosticLog.h"

namespace talvo {
namespace {

struct Arguments {
  std::optional<std::string> data;
  std::optional<std::string> file;
  std::vector<std::string> commands;
};

Arguments readArguments(int count, char** arguments) {
  Arguments result;
  for (int i = 1; i < count; i++) {
    std::string argument = arguments[i];
    if (argument == "--help") {
      result.commands = {"help"};
      return result;
    }
    if (argument != "--data" && argument != "--file") {
      if (argument.starts_with("--"))
        throw Error("There is no option " + argument + "; expected --data, --file or --help");
      result.commands.push_back(std::move(argument));
      continue;
    }
    if (++i == count) throw Error("Expected a path after " + argument);
    (argument == "--data" ? result.data : result.file) = arguments[i];
  }
  return result;
}

std::vector<std::string> readLines(std::istream& input) {
  std::vector<std::string> lines;
  for (std::string line; std::getline(input, line);) lines.push_back(line);
  if (input.bad()) throw Error("The commands can't be read to their end");
  return lines;
}

/// This program's own code has no switches.
struct NoSwitches final : NativeSwitches {
  bool areNativeSwitchesInited() const override { return true; }
  Outcome setNativeSwitch(std::string_view name, const Value&) override {
    return Outcome::error("There is no native switch " + std::string(name));
  }
};

class Session {
 public:
  Session(Terminal& terminal, Shell& shell) : terminal_(terminal), shell_(shell) {}

  /// Runs a command to its end. False when it failed, with the reason on standard error, or when
  /// Ctrl-C came.
  bool run(const std::string& line) {
    Promise done = shell_.executeP(line);
    if (!terminal_.runUntil([&] { return done->isResolved(); }))
      return isInterrupted_ = true, false;
    if (done->outcome().isData()) return true;
    std::fprintf(stderr, "%s\n", done->outcome().message().c_str());
    return false;
  }

  void talk() {
    terminal_.print(Shell::help());
    while (!shell_.wantsToQuit() && !isInterrupted_) {
      std::optional<std::string> line = terminal_.readLine();
      if (!line) return;
      run(*line);
    }
  }

 private:
  Terminal& terminal_;
  Shell& shell_;
  bool isInterrupted_ = false;
};

int run(Arguments arguments) {
  bool isInteractive = arguments.commands.empty() && !arguments.file && isatty(STDIN_FILENO);
  if (arguments.commands.empty() && !isInteractive) {
    std::ifstream file;
    if (arguments.file && *arguments.file != "-") {
      file.open(*arguments.file);
      if (!file) throw Error("The file " + *arguments.file + " can't be read");
    }
    arguments.commands = readLines(file.is_open() ? file : std::cin);
  }

  Terminal::claimInterruptions();
  Host host({.data = arguments.data, .print = [](std::string_view line) {
               std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
             }});
  Terminal terminal(host.process());
  Universe::Entered entered(terminal.universe());
  NoSwitches switches;
  NyConfiguration::start(switches);
  HxDiagnosticLog::takePart();

  auto shell = make<Shell>([&](const std::string& line) { terminal.print(line); });
  Session session(terminal, *shell);
  bool isWell = true;
  if (isInteractive) {
    session.talk();
  } else {
    for (const std::string& command : arguments.commands) {
      isWell = session.run(command);
      if (!isWell || shell->wantsToQuit()) break;
    }
  }
  shell->close();
  return isWell ? 0 : 1;
}

}  // namespace
}  // namespace talvo

int main(int count, char** arguments) {
  try {
    return talvo::run(talvo::readArguments(count, arguments));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
