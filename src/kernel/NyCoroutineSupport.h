#pragma once

// Cooperative tasks, which run one step each time they are resumed. While a task runs, its thread
// knows which other task resumed it, so that a debugger can follow the chain.

#include "core/Outcome.h"

namespace talvo {

class CooperativeTask : public Object {
 public:
  /// Runs the next step. `values` are those passed to `resume`, and `resume` returns the result.
  virtual Values step(Args values) = 0;
};

namespace NyCoroutineSupport {

/// Runs the task's next step. Returns an error outcome if the step throws, or if the task is
/// already running.
Outcome resume(const Ref<CooperativeTask>& task, Args values = {});

/// Returns the task that is running on this thread, or null. If tasks have resumed each other, this
/// is the innermost one.
CooperativeTask* current();
/// Returns the task that resumed `task`. Returns null if `task` isn't running, or if no task
/// resumed it.
CooperativeTask* callerOf(const CooperativeTask& task);

}  // namespace NyCoroutineSupport

}  // namespace talvo
