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
  // The row that has waited longest, so that tasks which fail again and again hold up nobody.
  std::map<std::string, uint64_t> turns;
  const Value* next = nullptr;
  std::string key;
  for (const Value& row : rows.table().items()) {
    std::string rowKey = LkTableArchiving::simpleTableToChunkString(row.table());
    auto known = turns_.find(rowKey);
    uint64_t turn = turns[rowKey] = known == turns_.end() ? 0 : known->second;
    if (blackedOutItems_.contains(rowKey) || (next && turn >= turns[key])) continue;
    next = &row;
    key = std::move(rowKey);
  }
  turns_ = std::move(turns);
  if (next) {
    const Value row = *next;
    turns_[key] = ++lastTurn_;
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
