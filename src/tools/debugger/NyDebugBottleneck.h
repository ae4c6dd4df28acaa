#pragma once

// The debugger's hub (see NyDebugger.h): the one place, hence "bottleneck", through which a
// developer reaches all threads of the app. Its commands run on a thread and in a process object of
// their own, since a thread of the app may be halted while it holds a lock.
//
// A request is a command with its arguments:
//
//   /listThreads.json        behind the point stands the answer's format, lua or json
//   /traceback?thread=3      arguments are texts, or stand in the body, as configuration files
//                            have them: s = { thread = 3 }
//
// The answer is a record of `message`, the command's name or "error", and `value`.
//
// A debugger with windows can attach: threads then open it when they halt, and it may give other
// texts for the scripts that are loaded.

#include <atomic>
#include <string>
#include <vector>

#include "core/Outcome.h"
#include "core/Table.h"
#include "platform/HttpMessages.h"
#include "tools/debugger/NyDebugLoop.h"

namespace talvo {

class NyDebugBottleneck {
 public:
  /// Asks a debugger on this machine; nothing when none answers.
  using Fetch = std::function<std::optional<std::string>(const std::string& url)>;
  /// The port is "none" where the hub asks for commands, in place of being asked.
  NyDebugBottleneck(Fetch fetch, std::string port)
      : fetch_(std::move(fetch)), port_(std::move(port)) {}

  // From any thread.

  /// Whether a thread halts where an error is thrown, and where code asks for it.
  std::atomic<bool> breakOnThrow = false;
  std::atomic<bool> breakOnHalt = true;

  /// Gives its first breakpoints, for which it may have to wait a little while the app starts.
  std::vector<Breakpoint> addThread(std::shared_ptr<DebuggedThread> thread);
  void removeThread(const DebuggedThread& thread);
  /// Opens the debugger, if one is attached.
  void addHalted(std::shared_ptr<DebuggedThread> thread);
  void removeHalted(const std::shared_ptr<DebuggedThread>& thread);
  /// What to run in place of a script that is about to be loaded.
  std::optional<std::string> replacementOf(const std::string& chunkName);
  /// The app ends: no thread is halted any more.
  void letAllGo();
  bool hasEnded() const { return hasEnded_; }

  // On the hub's thread.

  /// Asks the debugger at the URL for its breakpoints, and attaches to it if there is one.
  void begin(const std::optional<std::string>& url);
  HttpResponse answer(const HttpRequest& request);
  /// The same for a command that was fetched; nothing for a text that is none.
  std::optional<std::string> answer(std::string_view command);
  /// The debugger that gives the commands can't be reached.
  void goOnAlone();

  /// Where a debugger of this machine is: at the usual port and service unless others are given.
  static std::string urlOf(const Value& port = {}, const Value& service = {});

 private:
  using Threads = std::vector<std::shared_ptr<DebuggedThread>>;
  struct Command;
  static const Command* find(std::string_view path);

  std::string answer(const std::string& path, const Value& arguments, const Value& requestId);
  Table carryOut(const std::string& path, const Value& arguments);
  Threads threads();
  /// The thread that is meant, or else the one that was halted first; null when none is.
  std::shared_ptr<DebuggedThread> haltedThread(const Table& arguments);
  static Breakpoint breakpointOf(const Table& record);
  Outcome installBreakpoints(const Value& list);
  bool setCodeLoading(const Value& setting);
  /// Gives the configuration's status and message.
  Table setUrl(const std::optional<std::string>& url, bool isKept);

  // The commands: each gives its value, or an error.

  Outcome inspect(const std::string& command, const Table& arguments);
  Outcome listThreads(const Table& arguments);
  Outcome pause(const Table& arguments);
  Outcome goOn(const Table& arguments);
  Outcome goOnAll(const Table& arguments);
  Outcome toggleBreakOnThrow(const Table& arguments);
  Outcome toggleBreakOnHalt(const Table& arguments);
  Outcome takeProfilingSample(const Table& arguments);
  Outcome listProfilerSamples(const Table& arguments);
  Outcome listSetBreakpoints(const Table& arguments);
  Outcome setClearBreakpoint(const Table& arguments);
  Outcome runMainThreadCode(const Table& arguments);
  Outcome attach(const Table& arguments);
  Outcome detach(const Table& arguments);

  const Fetch fetch_;
  const std::string port_;
  std::vector<PlainValues> samples_;

  // What all threads see. None is ever halted while it holds this lock.
  std::mutex mutex_;
  Threads threads_;
  Threads halted_;
  Threads pausing_;  // asked to halt, but not there yet
  std::atomic<bool> hasEnded_ = false;
  std::optional<std::vector<Breakpoint>> breakpoints_;  // none until they are installed
  std::condition_variable areInstalled_;
  const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
  std::optional<std::string> url_;  // while a debugger is attached
  bool loadsCode_ = false;
  bool knowsAllCode_ = false;  // chunks that aren't listed are loaded as usual
  std::map<std::string, std::optional<std::string>> code_;  // without a text, it is fetched
};

}  // namespace talvo
