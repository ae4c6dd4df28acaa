#pragma once

// Runs a task for each row of a live query, a few at a time and in the order of the query. When a
// task has ended, with or without success, its row is blocked for a while (the blackout window).
// Then it runs again, if the query still returns it. If any value of a row changes, it counts as a
// new row. The scheduler looks for the next row from the first one on, so the query should return
// some dozens at most. For a longer list, use RowsToTry.h.
//
// Closing the scheduler closes the query. It also stops the running tasks, unless somebody else
// needs their results.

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
  AnyPromise startNextRow();
  AnyPromise taskFor(const Table& row);

  const Behavior<Table> query_;
  const double blackoutWindow_;
  const TaskForRow taskForRow_;
  std::set<std::string> blackedOutItems_;  // blocked rows, as text
  Ref<HxWorkQueueScheduler> workQueueScheduler_;
};

}  // namespace talvo
