#pragma once

// A debugger for the running app: which threads there are and what each does, where an Error comes
// from, and what scripts have in their variables. It answers HTTP on this machine; `curl` is
// enough.
//
//   /listThreads.json             the threads, with their names and ids
//   /takeProfilingSample          notes where each thread is just now, also one that hangs
//   /listProfilerSamples.json     what was noted
//   /toggleBreakOnThrow           a thread halts wherever it makes an Error
//   /traceback.json?thread=2      where the halted thread is
//   /continue?thread=2
//
// (All commands are in NyDebugBottleneck_commands.cpp.)
//
// Who reaches it can do whatever the app can. So it is off unless the configuration has
// ObDebugger.port, and never there in a build for customers. Each request carries a token that is
// new at each start and lies in a file that only the user can read: as the header "Authorization:
// Bearer TOKEN", or as the first part of the path.

#include <thread>

#include "core/HostDebugger.h"
#include "net/HttpServer.h"
#include "tools/NyDebugBottleneck.h"

namespace talvo {

class NyDebugger final : public HostDebugger {
 public:
  /// Null unless the configuration asks for it. Called on the main thread before any other begins;
  /// the debugger outlives all threads of the process.
  static std::unique_ptr<NyDebugger> start(Process& process);
  explicit NyDebugger(Process& process, uint16_t port);
  ~NyDebugger() override;

  uint16_t port() const { return server_->port(); }

  void halt(std::string_view reason) override;
  void noteError(std::string_view message) override;

 private:
  void runHub();
  void receive(HttpRequest request, HttpAnswer answer);
  void keepToken() const;

  Process& process_;
  const std::string token_;
  const std::string tokenFile_;
  Process own_;  // the hub's
  NyDebugBottleneck hub_;
  std::atomic<unsigned> threads_ = 0;
  std::atomic<bool> isEnding_ = false;
  std::thread thread_;
  std::unique_ptr<HttpServer> server_;
};

}  // namespace talvo
