#include "extras/HxWorkQueueScheduler.h"

#include "core/LkLogging.h"

namespace talvo {

HxWorkQueueScheduler::HxWorkQueueScheduler(const Behavior<bool>& hasNewWork, int maxConcurrentTasks,
                                           StartNewWork startNewWork)
    : maxConcurrentTasks_(maxConcurrentTasks),
      startNewWork_(std::move(startNewWork)),
      log_(LkLogging::log("HxWorkQueueScheduler")) {
  if (maxConcurrentTasks < 1) throw Error("HxWorkQueueScheduler: the maximum must be 1 or more");
  mustClose();
  Behavior<bool> followed = hasNewWork->relayB(true);
  addCloseTarget(followed.get());
  Behavior listener = followed->onDataB([this](bool hasWork) {
    if (hasWork) lookForWork();
  });
  addCloseTarget(listener.get());
}

void HxWorkQueueScheduler::lookForWork() {
  mayHaveWork_ = true;
  if (!startNewWork_) return;  // it is running, and is called again
  Ref<HxWorkQueueScheduler> kept(this);
  const StartNewWork startNewWork = std::exchange(startNewWork_, nullptr);
  auto putBack = [&] {
    if (!hasBeenOrWillBeClosed()) startNewWork_ = startNewWork;
  };
  try {
    startTasks(startNewWork);
  } catch (...) {
    putBack();
    throw;
  }
  putBack();
}

void HxWorkQueueScheduler::startTasks(const StartNewWork& startNewWork) {
  while (mayHaveWork_ && outstandingTasks_ < maxConcurrentTasks_ && !hasBeenOrWillBeClosed()) {
    mayHaveWork_ = false;
    Promise task = startNewWork();
    if (!task || hasBeenOrWillBeClosed()) continue;
    // Counted first: if the task has already resolved, the next statement runs the callback.
    ++outstandingTasks_;
    log_.debug("task started, #outstanding tasks = %d", outstandingTasks_);
    task->whenResolvedDo([this](const Outcome&) {
          --outstandingTasks_;
          log_.debug("task finished, #outstanding tasks = %d", outstandingTasks_);
          lookForWork();
        })
        ->attachTo(this);
    mayHaveWork_ = true;
  }
}

void HxWorkQueueScheduler::onClose() { startNewWork_ = nullptr; }

}  // namespace talvo
