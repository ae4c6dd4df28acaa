#pragma once

// A debugger for the running app: which threads there are and what each does, where an error comes
// from, and what scripts have in their variables. It answers HTTP on this machine; `curl` is
// enough.
//
//   /listThreads.json             the threads, with their names and ids
//   /takeProfilingSample          notes where each thread is just now, also one that hangs
//   /listProfilerSamples.json     what was noted
//   /toggleBreakOnThrow           a thread halts wherever an error is thrown
//   /traceback.json?thread=2      where the halted thread is
//   /stack.json?level=1           the variables of a script there
//   /runLua?code=x                runs among them
//   /continue?thread=2
//   /continue?step=Over           to the next line; Into enters functions, Out leaves one
//   /setClearBreakpoint?chunkName=Foo.lua&lineNumber=3&set=1&code=return+x+>+3
//   /runMainThreadCode?code=print(library)          on a running thread: universe=NAME
//
// (All commands are in NyDebugBottleneck_commands.cpp.)
//
// To switch it on, put `ObDebugger.port = 8907` into config.lua in the folder that `--data` names,
// or in ~/.local/share/talvo. At its start the program then tells how to ask it with `curl`.
//
// Who reaches it can do whatever the app can. So it is off without that line, and never there in a
// build for customers. Each request carries a token that is new at each start and lies in a file
// that only the user can read: as the header "Authorization: Bearer TOKEN", which is what the file
// holds, or as the first part of the path.
//
// A debugger with windows may wait at port 19570, or at the address ObDebugger.ostrelUrl. The app
// asks it for breakpoints and scripts, and for all commands if ObDebugger.activeDebugger is true.
// What it answers counts only if its first line is "-- TOKEN". The app never sends the token, and
// asks no other machine.

#include <thread>

#include "core/HostDebugger.h"
#include "net/CurlHttp.h"
#include "net/HttpServer.h"
#include "tools/debugger/NyDebugBottleneck.h"

namespace talvo {

class NyDebugger final : public HostDebugger {
 public:
  /// Null unless the configuration asks for it. Called on the main thread before any other begins;
  /// the debugger outlives all threads of the process.
  static std::unique_ptr<NyDebugger> start(Process& process);
  /// Raises an Error when the port is taken, or the token's file can't be written.
  NyDebugger(Process& process, const Table& settings);
  ~NyDebugger() override;

  /// 0 when it is the app that asks.
  uint16_t port() const { return server_ ? server_->port() : 0; }

  void halt(std::string_view reason) override;
  void noteError(std::string_view message) override;

 private:
  std::string bearer() const { return "Bearer " + token_; }
  void keepToken() const;
  std::unique_ptr<HttpServer> serve(const Table& settings);
  std::string inPath() const { return "/" + token_ + "/"; }
  bool hasToken(const HttpRequest& request) const;
  void receive(HttpRequest request, HttpAnswer answer);
  std::optional<std::string> fetch(const std::string& url);
  /// The rest of an answer that has the token.
  std::optional<std::string> trusted(std::optional<std::string> text) const;
  void runHub(const std::optional<std::string>& url);
  void askForCommand(std::optional<std::string> lastAnswer);

  Process& process_;
  const std::string token_;
  const std::string tokenFile_;
  Process own_;                               // the hub's
  TransitQueue<std::function<void()>> work_;  // for the hub's thread
  CurlHttp http_;  // also its own, since a thread of the app may be halted within the app's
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
