#pragma once

// Which workers end when, once their process does. All go on until nothing comes any more: each is
// asked whether it is done, again and again, until no message has come between two questions. Those
// that are left then hold themselves or one another, and have to end one after another.
//
// This only decides. Whoever runs the threads tells what happens to them, under the lock of all
// workers.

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
  void ended(const Worker& worker);
  /// The process ends.
  void begin();
  /// To be called when workers have started, ended or answered.
  void goOn();

  /// Whether it is too late for further workers.
  bool isTooLateToStart() const noexcept { return isTooLateToStart_; }
  void whenAllHaveEnded(std::function<void()> action);

  /// A worker is done with all that was asked of it, after so many messages.
  void answered(const Worker& worker, uint64_t messages);
  bool mustEnd(const Worker& worker) { return find(worker).mustEnd; }

  /// Seconds that a worker has to finish.
  static constexpr double kPatience = 5;
  /// Lets the worker's time begin if the process ends. Tells whether that was now.
  bool beginTimeOf(const Worker& worker);
  /// The worker ends before it is done.
  void tellOfRest(const Worker& worker);

 private:
  struct Running {
    std::shared_ptr<Worker> worker;
    bool isAsked = false;   // whether it is done, and hasn't answered yet
    bool isQuiet = false;   // it is, and nothing else had come since it was asked before
    bool mustEnd = false;   // whoever holds it
    bool isTimed = false;   // its patience runs
    uint64_t messages = 0;  // that had come when it answered last
  };
  Running& find(const Worker& worker);
  static void ask(Running& running);

  /// So often all are asked; what still comes then counts as chatter.
  static constexpr unsigned kQuestions = 20;

  Process& process_;
  std::vector<Running> running_;  // in the order in which they started
  std::vector<std::function<void()>> whenAllHaveEnded_;
  unsigned questionsLeft_ = kQuestions;
  bool hasBegun_ = false;
  bool isTooLateToStart_ = false;
  bool hasToldOfRest_ = false;
};

}  // namespace talvo
