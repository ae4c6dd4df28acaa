#pragma once

// Runs tasks as long as there is work, with a limit on how many run at the same time. Closing the
// scheduler also stops the running tasks, unless somebody else needs their results.

#include <functional>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class Log;

class HxWorkQueueScheduler final : public Closeable {
 public:
  /// Starts a task and returns its promise. Returns null if there is no task to start. If it
  /// throws, it isn't called again before the next time that the scheduler looks for work.
  using StartNewWork = std::function<AnyPromise()>;

  /// Calls `lookForWork` if `hasNewWork` is true, whenever it becomes true, and after the end of
  /// each task, even if that has failed. `hasNewWork` closes with the last scheduler that uses it.
  HxWorkQueueScheduler(const Behavior<bool>& hasNewWork, int maxConcurrentTasks,
                       StartNewWork startNewWork);

  /// Calls `startNewWork` until it returns null or the maximum number of tasks is running.
  void lookForWork();

  std::string_view className() const noexcept override { return "HxworkQueueScheduler"; }

 protected:
  void onClose() override;

 private:
  void startTasks(const StartNewWork& startNewWork);

  const int maxConcurrentTasks_;
  StartNewWork startNewWork_;  // empty while it runs, and once this has closed
  int outstandingTasks_ = 0;
  bool mayHaveWork_ = false;
  Log& log_;
};

}  // namespace talvo
