#include "extras/HxQueryDrivenWorkQueueScheduler.h"

#include "core/LkTableArchiving.h"
#include "reactive/HxTimer_promises.h"

namespace talvo {

HxQueryDrivenWorkQueueScheduler::HxQueryDrivenWorkQueueScheduler(Behavior<Table> query,
                                                                 int maxConcurrentTasks,
                                                                 double blackoutWindow,
                                                                 TaskForRow taskForRow)
    : query_(std::move(query)),
      blackoutWindow_(blackoutWindow),
      taskForRow_(std::move(taskForRow)) {
  if (!(blackoutWindow > 0))
    throw Error("HxQueryDrivenWorkQueueScheduler: the blackout window must be longer than 0");
  // Instead of a behaviour, new rows and ended blackouts make the scheduler look for work.
  workQueueScheduler_ = make<HxWorkQueueScheduler>(Variable<bool>(false), maxConcurrentTasks,
                                                   [this] { return startNextRow(); });
  mustClose();
  addCloseTarget(query_.get());
  addCloseTarget(workQueueScheduler_);
  Behavior listener = query_->onDataB([this](Table) { workQueueScheduler_->lookForWork(); });
  addCloseTarget(listener.get());
}

AnyPromise HxQueryDrivenWorkQueueScheduler::startNextRow() {
  Ref<HxQueryDrivenWorkQueueScheduler> kept(this);
  const Value rows = query_->valueNow();
  if (!rows.isTable()) return nullptr;  // unknown so far
  for (const Value& row : rows.table().items()) {
    const std::string key = LkTableArchiving::simpleTableToChunkString(row.table());
    if (!blackedOutItems_.insert(key).second) continue;
    AnyPromise task = taskFor(row.table());
    if (hasBeenOrWillBeClosed()) return nullptr;
    task->whenResolvedDo([this, key](const Outcome&) {
          HxTimer::afterDelayP(blackoutWindow_)
              ->whenResolvedDo([this, key](const Outcome&) {
                blackedOutItems_.erase(key);
                workQueueScheduler_->lookForWork();
              })
              ->attachTo(this);
        })
        ->attachTo(this);
    return task;
  }
  return nullptr;
}

/// Starts the task of a row. If that throws, the task has failed.
AnyPromise HxQueryDrivenWorkQueueScheduler::taskFor(const Table& row) {
  try {
    if (AnyPromise task = taskForRow_(row)) return task;
    throw Error("HxQueryDrivenWorkQueueScheduler: no task was given for a row");
  } catch (...) {
    return LkPromises::resolvedPromiseP(Outcome::error(currentErrorMessage()));
  }
}

}  // namespace talvo
