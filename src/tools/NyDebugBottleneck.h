#pragma once

// The debugger's hub (see NyDebugger.h): the one place through which a developer reaches all
// threads of the app. It runs on a thread and in a process object of its own, since a thread of the
// app may be halted while it holds a lock.
//
// A request is a command with its arguments:
//
//   /listThreads.json                  the part behind the point is the answer's format: lua or
//   json /traceback?thread=3                arguments are texts s = { thread = 3 } or stand in the
//   body, as configuration files have values
//
// The answer is a record of `message`, the command's name or "error", and `value`.

#include <atomic>
#include <string>
#include <vector>

#include "core/Outcome.h"
#include "core/Table.h"
#include "platform/HttpMessages.h"
#include "tools/NyDebugLoop.h"

namespace talvo {

class NyDebugBottleneck {
 public:
  // From any thread.

  void post(Errand<NyDebugBottleneck> errand) { errands_.enqueue(std::move(errand)); }
  /// Whether a thread halts where an Error is made, and where code asks for it.
  std::atomic<bool> breakOnThrow = false;
  std::atomic<bool> breakOnHalt = true;

  // On the hub's thread.

  /// Runs the next errand, once there is one.
  void step() { errands_.dequeue()(*this); }
  HttpResponse answer(const HttpRequest& request);

  void addThread(std::shared_ptr<DebuggedThread> thread);
  void removeThread(const DebuggedThread& thread);
  void addHalted(std::shared_ptr<DebuggedThread> thread);
  /// The app ends: no thread is halted any more.
  void letAllGo();

 private:
  using Threads = std::vector<std::shared_ptr<DebuggedThread>>;
  struct Command;
  static const Command* find(std::string_view path);

  Table carryOut(const std::string& path, const Value& arguments);

  // The commands: each gives its value, or an error.

  Outcome listThreads(const Table& arguments);
  Outcome pause(const Table& arguments);
  Outcome goOn(const Table& arguments);
  Outcome goOnAll(const Table& arguments);
  Outcome toggleBreakOnThrow(const Table& arguments);
  Outcome toggleBreakOnHalt(const Table& arguments);
  Outcome takeProfilingSample(const Table& arguments);
  Outcome listProfilerSamples(const Table& arguments);
  Outcome kill(const Table& arguments);
  /// The thread that is meant, or else the one that was halted first; null when none is.
  std::shared_ptr<DebuggedThread> haltedThread(const Table& arguments) const;
  Outcome inspect(const std::string& command, const Table& arguments);

  TransitQueue<Errand<NyDebugBottleneck>> errands_;
  Threads threads_;
  Threads halted_;
  Threads pausing_;  // asked to halt, but not there yet
  std::vector<PlainValues> samples_;
  bool hasEnded_ = false;
};

}  // namespace talvo
