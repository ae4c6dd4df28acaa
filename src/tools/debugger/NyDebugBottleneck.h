#pragma once

// The debugger's hub (see NyDebugger.h). A developer reaches all threads of the app through it,
// hence "bottleneck". It has its own thread and Process object, since a thread of the app may be
// halted while it holds a lock.
//
// A request is the name of a command, with its arguments:
//
//   /listThreads.json        the ending is the format of the answer: lua or json
//   /traceback?thread=3      arguments can also be in the body, written as in configuration
//                            files: s = { thread = 3 }
//
// The answer is a record. Its `message` is the command's name, or "error"; its `value` is the
// result, or the error's message.
//
// A debugger with a user interface can attach to the hub. The hub then opens it whenever a thread
// halts, and it can replace the text of scripts that are being loaded.

#include <atomic>
#include <string>
#include <vector>

#include "core/Mutex.h"
#include "core/Outcome.h"
#include "core/Table.h"
#include "platform/HttpMessages.h"
#include "tools/debugger/NyDebugLoop.h"

namespace talvo {

class NyDebugBottleneck {
 public:
  /// A function that sends a request to a debugger on this machine, and returns the answer;
  /// std::nullopt if no debugger answers.
  using Fetch = std::function<std::optional<std::string>(const std::string& url)>;
  /// `port` is the one at which the hub gets its commands. It is "none" if the hub fetches them
  /// from a debugger instead.
  NyDebugBottleneck(Fetch fetch, std::string port)
      : fetch_(std::move(fetch)), port_(std::move(port)) {}

  // Can be called on any thread.

  /// Whether threads halt where an error is thrown.
  std::atomic<bool> breakOnThrow = false;
  /// Whether threads halt where code asks for it (core/HostDebugger.h).
  std::atomic<bool> breakOnHalt = true;

  /// Adds a thread, and returns the breakpoints that are set. While the app starts, this waits
  /// up to five seconds for the first breakpoints.
  std::vector<Breakpoint> addThread(std::shared_ptr<DebuggedThread> thread);
  void removeThread(const DebuggedThread& thread);
  /// Called when a thread has halted. Opens the attached debugger, if there is one. The debugger
  /// can answer that the thread has to continue.
  void addHalted(std::shared_ptr<DebuggedThread> thread);
  void removeHalted(const std::shared_ptr<DebuggedThread>& thread);
  /// Returns the text that the attached debugger gives for a script that is about to be loaded.
  /// Returns std::nullopt if the script's own text is to be used.
  std::optional<std::string> replacementOf(const std::string& chunkName);
  /// Called when the app ends. Lets all halted threads continue, and those that halt later.
  void shutDown();
  bool hasEnded() const { return hasEnded_; }

  // Called on the hub's thread only.

  /// Asks the debugger at the URL (or at the usual one) for its breakpoints, and attaches to it if
  /// it answers.
  void begin(const std::optional<std::string>& url);
  /// Carries out the command in a request.
  HttpResponse answer(const HttpRequest& request);
  /// Carries out a command that was fetched from a debugger. Returns std::nullopt if the text isn't
  /// a command.
  std::optional<std::string> answer(std::string_view command);
  /// Called when the debugger that gives the commands can't be reached. Threads that wait for its
  /// breakpoints then continue without any.
  void continueWithoutBreakpoints();

  /// Returns the URL of a debugger on this machine. Without arguments, it has the usual port and
  /// path.
  static std::string urlOf(const Value& port = {}, const Value& path = {});

 private:
  using Threads = std::vector<std::shared_ptr<DebuggedThread>>;
  struct Command;
  static const Command* find(std::string_view path);

  std::string answer(const std::string& path, const Value& arguments, const Value& requestId);
  Table execute(const std::string& path, const Value& arguments);
  Threads threads();
  /// Returns the halted thread that the arguments name, or else the one that halted first. Returns
  /// null if no thread is halted.
  std::shared_ptr<DebuggedThread> haltedThread(const Table& arguments);
  static Breakpoint breakpointOf(const Table& record);
  /// Sets the first breakpoints, and the scripts that the debugger replaces: the list's field
  /// `codeLoading`. Returns an error if this has been done before.
  Outcome installBreakpoints(const Value& list);
  /// Called for a request that doesn't bring the first breakpoints. If none have come before it,
  /// threads no longer wait for them.
  void expectNoBreakpoints();
  bool setCodeLoading(const Value& setting);
  /// Returns the URL of the attached debugger; std::nullopt if there is none.
  std::optional<std::string> attachedUrl();
  /// Sets the URL of the attached debugger. If `isKept`, also stores it in the configuration.
  /// Returns a record of `status` and `message`.
  Table setUrl(const std::optional<std::string>& url, bool isKept);

  // The commands. Each returns its result, or an error.

  Outcome inspect(const std::string& command, const Table& arguments);
  Outcome listThreads(const Table& arguments);
  Outcome pause(const Table& arguments);
  Outcome resume(const Table& arguments);
  Outcome resumeAll(const Table& arguments);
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

  // Shared by all threads. No thread ever halts while it holds this lock.
  Mutex mutex_;
  Threads threads_ GUARDED_BY(mutex_);
  Threads halted_ GUARDED_BY(mutex_);
  Threads pausing_ GUARDED_BY(mutex_);  // asked to halt, but not there yet
  std::atomic<bool> hasEnded_ = false;
  // std::nullopt until they are known.
  std::optional<std::vector<Breakpoint>> breakpoints_ GUARDED_BY(mutex_);
  Condition areInstalled_;
  const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
  std::optional<std::string> url_ GUARDED_BY(mutex_);  // while a debugger is attached
  bool loadsCode_ GUARDED_BY(mutex_) = false;
  bool knowsAllCode_ GUARDED_BY(mutex_) = false;  // chunks that aren't listed are loaded as usual
  // The code is std::nullopt until it is fetched.
  std::map<std::string, std::optional<std::string>> code_ GUARDED_BY(mutex_);
};

}  // namespace talvo
