#pragma once

// Runs a task for each row of a live query, a few at a time. When a task has ended, with or without
// success, its row is blocked for a while (the blackout window). Then it runs again, if the query
// still returns it. Rows that haven't run yet go first. If any value of a row changes, it counts as
// a new row. The scheduler reads all rows before each task, so the query should return some dozens
// at most. For a longer list, use RowsToTry.h.
//
// Closing the scheduler closes the query. It also stops the running tasks, unless somebody else
// needs their results.

#include <map>
#include <set>

#include "extras/HxWorkQueueScheduler.h"

namespace talvo {

class HxQueryDrivenWorkQueueScheduler final : public Closeable {
 public:
  using TaskForRow = std::function<AnyPromise(const Table& row)>;

  /// `query` holds a list of rows, or the unknown value. `blackoutWindow` is in seconds.
  HxQueryDrivenWorkQueueScheduler(Behavior<Table> query, int maxConcurrentTasks,
                                  double blackoutWindow, TaskForRow taskForRow);

  std::string_view className() const noexcept override { return "HxQueryDrivenWorkQueueScheduler"; }

 private:
  struct Row {
    std::string key;
    Table values;
  };
  AnyPromise startNextRow();
  std::optional<Row> nextRow();
  AnyPromise taskFor(const Table& row);

  const Behavior<Table> query_;
  const double blackoutWindow_;
  const TaskForRow taskForRow_;
  std::set<std::string> blackedOutItems_;  // blocked rows, as text
  std::map<std::string, uint64_t> turns_;  // when each of the query's rows had its last turn
  uint64_t lastTurn_ = 0;
  Ref<HxWorkQueueScheduler> workQueueScheduler_;
};

}  // namespace talvo
