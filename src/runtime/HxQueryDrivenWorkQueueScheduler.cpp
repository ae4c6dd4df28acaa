#include "runtime/HxQueryDrivenWorkQueueScheduler.h"

#include "core/LkTableArchiving.h"
#include "reactive/HxTimer_promises.h"

namespace talvo {

HxQueryDrivenWorkQueueScheduler::HxQueryDrivenWorkQueueScheduler(AnyBehavior query,
                                                                 int maxConcurrentTasks,
                                                                 double blackoutWindow,
                                                                 TaskForRow taskForRow)
    : query_(std::move(query)),
      blackoutWindow_(blackoutWindow),
      taskForRow_(std::move(taskForRow)) {
  if (!(blackoutWindow > 0))
    throw Error("HxQueryDrivenWorkQueueScheduler: the blackout window must be longer than 0");
  // Rows and ended blackouts say when there is work.
  workQueueScheduler_ = make<HxWorkQueueScheduler>(LkReactive::constantB(false), maxConcurrentTasks,
                                                   [this] { return startNextRow(); });
  mustClose();
  addCloseTarget(query_.get());
  addCloseTarget(workQueueScheduler_);
  query_->onDataB([this](const Value&) { workQueueScheduler_->lookForWork(); });
}

AnyPromise HxQueryDrivenWorkQueueScheduler::startNextRow() {
  Ref<HxQueryDrivenWorkQueueScheduler> kept(this);
  const Value rows = query_->valueNow();
  if (!rows.isTable()) return nullptr;  // unknown so far
  for (const Value& row : rows.table().items()) {
    std::string key = LkTableArchiving::simpleTableToChunkString(row.table());
    if (blackedOutItems_.contains(key)) continue;
    Promise task = taskForRow_(row.table());
    if (!task) throw Error("HxQueryDrivenWorkQueueScheduler: no task was given for a row");
    if (hasBeenOrWillBeClosed()) return nullptr;
    blackedOutItems_.insert(key);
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

}  // namespace talvo
