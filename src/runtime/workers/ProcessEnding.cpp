#include "runtime/workers/ProcessEnding.h"

#include <algorithm>

namespace talvo {

void ProcessEnding::started(std::shared_ptr<Worker> worker) {
  running_.push_back({.worker = std::move(worker)});
}

void ProcessEnding::ended(const Worker& worker) {
  std::erase_if(running_, [&](const Running& running) { return running.worker.get() == &worker; });
  for (Running& other : running_) other.isQuiet = false;  // its last messages may have reached them
}

void ProcessEnding::begin() {
  hasBegun_ = true;
  advance();
}

void ProcessEnding::whenAllHaveEnded(std::function<void()> action) {
  whenAllHaveEnded_.push_back(std::move(action));
  advance();
}

void ProcessEnding::advance() {
  if (!hasBegun_) return;
  if (running_.empty()) {
    for (auto& action : std::exchange(whenAllHaveEnded_, {})) action();
    return;
  }
  if (std::ranges::any_of(running_, isBusy)) return;  // this function is called again later
  if (!std::ranges::all_of(running_, &Running::isQuiet) && questionsLeft_ > 0) {
    --questionsLeft_;
    std::ranges::for_each(running_, ask);
    return;
  }
  isTooLateToStart_ = true;
  questionsLeft_ = kQuestions;
  auto priority = [](const Running& running) REQUIRES(kAllWorkers) {
    const Worker& worker = *running.worker;
    // A worker without clients is still answering another worker. It ends by itself when that one
    // has.
    return std::pair(worker.clients == 0, worker.clients - worker.ownClients);
  };
  auto first = std::ranges::min_element(running_, {}, priority);
  first->mustEnd = true;
  ask(*first);
}

bool ProcessEnding::isBusy(const Running& running) {
  return running.isAsked || running.worker->isEnding;
}

void ProcessEnding::ask(Running& running) {
  running.isAsked = true;
  running.worker->release();
}

void ProcessEnding::answered(const Worker& worker, uint64_t messages) {
  Running& running = find(worker);
  running.isQuiet = messages == std::exchange(running.messages, messages) + 1;
  running.isAsked = false;
}

bool ProcessEnding::startTimeLimit(const Worker& worker) {
  return hasBegun_ && !std::exchange(find(worker).isTimed, true);
}

void ProcessEnding::reportUnfinished(const Worker& worker) {
  if (process_.debug()) {
    process_.print("Worker " + worker.id + " ends with the process, before it is done");
  } else if (!std::exchange(hasReported_, true)) {
    process_.print("The program ends, though not all of its work is done");
  }
}

ProcessEnding::Running& ProcessEnding::find(const Worker& worker) {
  return *std::ranges::find(running_, &worker,
                            [](const Running& running) { return running.worker.get(); });
}

}  // namespace talvo
