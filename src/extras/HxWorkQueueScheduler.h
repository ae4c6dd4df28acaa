#pragma once

// Keeps a bounded number of tasks running while there is work. Closing it starts nothing more, and
// stops running tasks that nobody else waits for.

#include <functional>

#include "reactive/LkPromises.h"
#include "reactive/LkReactive.h"

namespace talvo {

class Log;

class HxWorkQueueScheduler final : public Closeable {
 public:
  /// Starts a task; gives nothing when there is none to start.
  using StartNewWork = std::function<AnyPromise()>;

  /// Asks for tasks whenever `hasNewWork` becomes true, and after the end of each task, whatever
  /// came of it. `hasNewWork` closes with the last scheduler that follows it.
  HxWorkQueueScheduler(const Behavior<bool>& hasNewWork, int maxConcurrentTasks,
                       StartNewWork startNewWork);

  /// Asks for tasks now.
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
