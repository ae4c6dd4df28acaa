#pragma once

// Rate limiters: work waits until few enough tasks run.
//
// A limiter takes what was queued and runs it while fewer tasks than its maximum hold a slot. A
// slot is free again when its task has finished, and after 15 seconds in any case, so that one that
// hangs doesn't hold up the others for ever.
//
//   auto reads = HxRateLimiters::makeRateLimiter(HxQueueing::Order::oldestFirst, 3);
//   Promise<Table> photo = reads->enqueueP([store, id] { return store->photoP(id); });

#include <functional>
#include <map>

#include "core/HxQueueing.h"
#include "core/HxTimer.h"
#include "reactive/LkPromises.h"

namespace talvo {

class HxRateLimiter final : public Object {
 public:
  /// See HxRateLimiters for how to make one.
  HxRateLimiter(HxQueueing::Order order, size_t maxConcurrent, Ref<HxRateLimiter> superior);
  std::string_view className() const noexcept override { return "HxRateLimiter"; }

  /// Calls the function when its turn comes, unless nobody wants the promise any more, and gives
  /// the outcome of what it returns. It holds a slot until that is there.
  template <Callback F>
  PromisedBy<F> enqueueP(F fn) {
    return turnP()->mapDataP([fn = std::move(fn), alive = Ref(this)](Ref<Closeable> turn) mutable {
      return LkPromises::resolvedPromiseP(Outcome::data())
          ->mapDataP(std::move(fn))
          ->observeP([turn](const Outcome&) { turn->close(); });
    });
  }

  // For those who see to their slots themselves.

  /// A job may take a slot. One that takes none lets the next go on at once.
  void enqueueTask(std::function<void()> job);
  /// Takes a slot for the task, unless it has one. Any address can stand for a task.
  void startedTask(const void* task);
  void finishedTask(const void* task);

 private:
  using Job = std::function<void()>;
  Promise<Ref<Closeable>> turnP();
  void run();
  std::optional<Job> nextJob();

  const size_t maxConcurrent_;
  const Ref<HxRateLimiter> superior_;  // of a pair's second limiter
  Weak<HxRateLimiter> inferior_;       // of its first one
  HxQueueing::Queue<Job> jobs_;
  std::map<const void*, HxTimer::Alarm> slots_;  // by task, until they are free in any case
  bool isRunning_ = false;
};

namespace HxRateLimiters {

Ref<HxRateLimiter> makeRateLimiter(HxQueueing::Order order, size_t maxConcurrent);

struct Pair {
  Ref<HxRateLimiter> high;
  /// Starts a job only while no job of the other waits or holds a slot.
  Ref<HxRateLimiter> low;
};
Pair makeDualRateLimiters(HxQueueing::Order order, size_t maxConcurrent);

}  // namespace HxRateLimiters

}  // namespace talvo
