#pragma once

// A debugger for the running app. It shows which threads there are and what each does, where an
// error comes from, and the variables of scripts. It answers HTTP requests on this machine, so
// `curl` is enough to use it.
//
//   /listThreads.json             the threads, with their names and ids
//   /takeProfilingSample          records the stack of each thread, even if it hangs
//   /listProfilerSamples.json     the recorded stacks
//   /toggleBreakOnThrow           a thread halts wherever an error is thrown
//   /traceback.json?thread=2      the stack of the halted thread
//   /stack.json?level=1           the variables of a script, in this frame of the stack
//   /runLua?code=x                runs code that can use them
//   /continue?thread=2
//   /continue?step=Over           to the next line; Into enters functions, Out leaves one
//   /setClearBreakpoint?chunkName=Foo.lua&lineNumber=3&set=1&code=return+x+>+3
//   /runMainThreadCode?code=print(library)          on a running thread: universe=NAME
//
// (All commands are in NyDebugBottleneck_commands.cpp.)
//
// To switch it on, put `ObDebugger.port = 8907` into config.lua in the folder that `--data` names,
// or in ~/.local/share/talvo. When the program starts, it prints how to call the debugger with
// `curl`.
//
// Whoever can send it requests can do all that the app can. So it is off by default, and never runs
// in a build for customers. Each request needs a token, which is new at each start. The program
// writes the header with the token, "Authorization: Bearer TOKEN", to a file that only the user can
// read. The token can also be the first part of a request's path.
//
// A debugger with a user interface can wait for the app at port 19570, or at the address
// ObDebugger.ostrelUrl of the configuration. The app asks it for breakpoints and scripts, and for
// all commands if ObDebugger.activeDebugger is true. Answers are ignored if their first line isn't
// "-- TOKEN". The app never sends the token, and asks no other machine.

#include <thread>

#include "core/HostDebugger.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "tools/debugger/NyDebugBottleneck.h"

namespace talvo {

class NyDebugger final : public HostDebugger {
 public:
  /// Starts the debugger. Returns null if the configuration doesn't ask for it, or if it can't
  /// start. Has to be called on the main thread before other threads start, and the debugger has to
  /// outlive them all.
  static std::unique_ptr<NyDebugger> start(Process& process);
  /// Raises an Error if the port is taken, or the file with the token can't be written.
  NyDebugger(Process& process, const Table& settings);
  ~NyDebugger() override;

  /// The port at which the debugger answers. 0 if it asks another debugger for commands instead.
  uint16_t port() const { return server_ ? server_->port() : 0; }

  void halt(std::string_view reason) override;
  void onError(std::string_view message) override;

 private:
  std::string bearer() const { return "Bearer " + token_; }
  void writeTokenFile() const;
  std::unique_ptr<HttpServer> serve(const Table& settings);
  std::string inPath() const { return "/" + token_ + "/"; }
  bool hasToken(const HttpRequest& request) const;
  void receive(HttpRequest request, HttpAnswer answer);
  std::optional<std::string> fetch(const std::string& url);
  /// Returns an answer without its first line. Returns std::nullopt if this line doesn't have the
  /// token.
  std::optional<std::string> trusted(std::optional<std::string> text) const;
  void runHub(const std::optional<std::string>& url);
  void askForCommand(std::optional<std::string> lastAnswer);

  Process& process_;
  const std::string token_;
  const std::string tokenFile_;
  Process own_;                               // for the hub
  TransitQueue<std::function<void()>> work_;  // to be done on the hub's thread
  CurlHttp http_;  // not the app's: a thread may be halted while it uses that
  std::unique_ptr<HttpServer> server_;
  NyDebugBottleneck hub_;
  std::atomic<unsigned> threadCount_ = 0;

  std::string commandUrl_;
  std::shared_ptr<void> asking_;
  bool willAskAgain_ = false;
  std::atomic<bool> isEnding_ = false;
  std::thread thread_;
};

}  // namespace talvo
