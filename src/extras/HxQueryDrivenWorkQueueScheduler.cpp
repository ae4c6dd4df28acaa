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
  std::optional<Row> row = nextRow();
  if (!row) return nullptr;
  turns_[row->key] = ++lastTurn_;
  blackedOutItems_.insert(row->key);
  AnyPromise task = taskFor(row->values);
  if (hasBeenOrWillBeClosed()) return nullptr;
  task->whenResolvedDo([this, key = row->key](const Outcome&) {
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

/// Returns the row whose last turn is the longest ago. So rows whose tasks fail again and again
/// don't hold up the others.
std::optional<HxQueryDrivenWorkQueueScheduler::Row> HxQueryDrivenWorkQueueScheduler::nextRow() {
  const Value rows = query_->valueNow();
  if (!rows.isTable()) return std::nullopt;  // unknown so far
  std::optional<Row> next;
  std::map<std::string, uint64_t> turns;
  for (const Value& values : rows.table().items()) {
    std::string key = LkTableArchiving::simpleTableToChunkString(values.table());
    auto known = turns_.find(key);
    uint64_t turn = turns[key] = known == turns_.end() ? 0 : known->second;
    if (!blackedOutItems_.contains(key) && (!next || turn < turns[next->key]))
      next = {std::move(key), values.table()};
  }
  turns_ = std::move(turns);
  return next;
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
