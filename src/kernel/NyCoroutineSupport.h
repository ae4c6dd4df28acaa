#pragma once

// Cooperative tasks: work that goes one step further whenever somebody resumes it. While a task
// runs, its thread knows which other task resumed it, so that a debugger can follow the chain.

#include "core/Outcome.h"

namespace talvo {

class CooperativeTask : public Object {
 public:
  /// The next step, with what the resumer passes in; gives what goes back to it.
  virtual Values step(Args values) = 0;
};

namespace NyCoroutineSupport {

/// Runs the task's next step. What the step throws is an error outcome, and so is resuming a task
/// that is running.
Outcome resume(const Ref<CooperativeTask>& task, Args values = {});

/// The task that runs now, innermost if one has resumed another; null when none does.
CooperativeTask* current();
/// The task that resumed this one; null when the task isn't running or no task resumed it.
CooperativeTask* callerOf(const CooperativeTask& task);

}  // namespace NyCoroutineSupport

}  // namespace talvo
