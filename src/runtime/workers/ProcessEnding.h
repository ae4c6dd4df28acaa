#pragma once

// Decides when each worker ends, once the process is ending. First all workers continue, since they
// may need one another. They are asked again and again whether they are done, until no new message
// has arrived between two questions. Workers that are still running then only hold themselves or
// one another. They are ended one by one.
//
// This class only decides. HxMessagingProcessor.cpp runs the threads, and tells this class what
// happens to them.

#include <functional>
#include <memory>
#include <vector>

#include "core/Process.h"
#include "runtime/workers/Worker.h"

namespace talvo {

class ProcessEnding {
 public:
  explicit ProcessEnding(Process& process) : process_(process) {}

  void started(std::shared_ptr<Worker> worker);
  void ended(const Worker& worker) REQUIRES(kAllWorkers);
  /// Called when the process begins to end.
  void begin() REQUIRES(kAllWorkers);
  /// Decides what to do next. Called when a worker has started, ended or answered.
  void advance() REQUIRES(kAllWorkers);

  /// Returns whether new workers aren't allowed to start any more.
  bool isTooLateToStart() const noexcept { return isTooLateToStart_; }
  /// Calls `action` when the process is ending and no worker is left.
  void whenAllHaveEnded(std::function<void()> action) REQUIRES(kAllWorkers);

  /// Called when a worker has finished all its requests. `messages` is the number of messages that
  /// it has received so far.
  void answered(const Worker& worker, uint64_t messages);
  /// Returns whether the worker has to end now, even if it still has clients.
  bool mustEnd(const Worker& worker) { return find(worker).mustEnd; }

  /// How many seconds a worker has to finish when the process is ending.
  static constexpr double kTimeLimit = 5;
  /// Returns whether the caller has to start the timer for the worker's time limit. This is true
  /// once for each worker, when the process is ending.
  bool startTimeLimit(const Worker& worker);
  /// Reports on the console that the worker ends before it is done.
  void reportUnfinished(const Worker& worker);

 private:
  struct Running {
    std::shared_ptr<Worker> worker;
    bool isAsked = false;   // was asked whether it is done, and hasn't answered yet
    bool isQuiet = false;   // is done, and has got no message since the previous question
    bool mustEnd = false;   // even if it still has clients
    bool isTimed = false;   // its time limit has started
    uint64_t messages = 0;  // how many it had received at its latest answer
  };
  Running& find(const Worker& worker);
  static bool isBusy(const Running& running) REQUIRES(kAllWorkers);
  static void ask(Running& running) REQUIRES(kAllWorkers);

  /// How many times all workers are asked. If messages still arrive after that, the workers are
  /// ended anyway.
  static constexpr unsigned kQuestions = 20;

  Process& process_;
  std::vector<Running> running_;  // in the order in which they started
  std::vector<std::function<void()>> whenAllHaveEnded_;
  unsigned questionsLeft_ = kQuestions;
  bool hasBegun_ = false;
  bool isTooLateToStart_ = false;
  bool hasReported_ = false;
};

}  // namespace talvo
