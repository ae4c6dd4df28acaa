#include "kernel/NyCoroutineSupport.h"

#include <algorithm>
#include <vector>

#include "core/Error.h"
#include "core/Universe.h"

namespace talvo::NyCoroutineSupport {

namespace {

/// The running tasks. Each was resumed by the one before it.
struct RunningTasks final : ModuleState {
  std::vector<const Ref<CooperativeTask>*> tasks;
  auto find(const CooperativeTask& task) const {
    return std::ranges::find(tasks, &task, [](auto* running) { return running->get(); });
  }
};

RunningTasks& running() { return Universe::current().state<RunningTasks>(); }

}  // namespace

Outcome resume(const Ref<CooperativeTask>& task, Args values) {
  const Ref<CooperativeTask> kept = task;
  auto& tasks = running().tasks;
  if (running().find(*kept) != tasks.end()) return Outcome::error("cannot resume a running task");
  tasks.push_back(&kept);
  Outcome outcome = Outcome::canceled();
  try {
    outcome = Outcome("data", kept->step(values));
  } catch (...) {
    outcome = Outcome::error(currentErrorMessage());
  }
  tasks.pop_back();
  return outcome;
}

CooperativeTask* current() {
  const auto& tasks = running().tasks;
  return tasks.empty() ? nullptr : tasks.back()->get();
}

CooperativeTask* callerOf(const CooperativeTask& task) {
  auto found = running().find(task);
  const auto& tasks = running().tasks;
  return found == tasks.begin() || found == tasks.end() ? nullptr : (*std::prev(found))->get();
}

}  // namespace talvo::NyCoroutineSupport
