#pragma once

// Runs a task for each row of a live query, a few at a time. A row doesn't run again until a while
// after its task has ended, however it did, and then only if the query still gives it. No row has a
// second turn while others wait for their first. A row is its values: when any of them changes, it
// is a new row.
//
// Closing the scheduler closes the query, and stops running tasks that nobody else waits for.

#include <map>
#include <set>

#include "extras/HxWorkQueueScheduler.h"

namespace talvo {

class HxQueryDrivenWorkQueueScheduler final : public Closeable {
 public:
  using TaskForRow = std::function<AnyPromise(const Table& row)>;

  /// The query's value is a list of rows, or the unknown value. The window is in seconds.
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
  std::set<std::string> blackedOutItems_;  // archived rows
  std::map<std::string, uint64_t> turns_;  // of the query's rows: when each last had its turn
  uint64_t lastTurn_ = 0;
  Ref<HxWorkQueueScheduler> workQueueScheduler_;
};

}  // namespace talvo
