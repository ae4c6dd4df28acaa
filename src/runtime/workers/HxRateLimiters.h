#pragma once

// Rate limiters, which limit how many tasks run at the same time.
//
// A limiter starts queued jobs while fewer tasks than its maximum hold a slot. A slot becomes free
// when its task has finished, and after 15 seconds in any case. So a task that hangs doesn't block
// the others for ever.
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
  /// Only called by the functions of HxRateLimiters, which create limiters.
  HxRateLimiter(HxQueueing::Order order, size_t maxConcurrent, Ref<HxRateLimiter> high);
  std::string_view className() const noexcept override { return "HxRateLimiter"; }

  /// Queues `fn`, and calls it when a slot is free. If nobody needs the promise any more by then,
  /// `fn` isn't called. Resolves with the outcome of what `fn` returns, and holds the slot until
  /// then.
  template <Callback F>
  PromisedBy<F> enqueueP(F fn) {
    return turnP()->mapDataP([fn = std::move(fn), alive = Ref(this)](Ref<Closeable> turn) mutable {
      return LkPromises::resolvedPromiseP(Outcome::data())
          ->mapDataP(std::move(fn))
          ->observeP([turn](const Outcome&) { turn->close(); });
    });
  }

  // For callers that take and free their slots themselves.

  /// Queues a job. When it is called, it can take a slot with `startedTask`. If it doesn't, the
  /// next job starts immediately.
  void enqueueTask(std::function<void()> job);
  /// Takes a slot for the task, unless it has one already. Any address can identify a task.
  void startedTask(const void* task);
  void finishedTask(const void* task);

 private:
  using Job = std::function<void()>;
  Promise<Ref<Closeable>> turnP();
  void run();
  std::optional<Job> nextJob();

  const size_t maxConcurrent_;
  const Ref<HxRateLimiter> high_;  // only in `low` of a pair: its `high`
  Weak<HxRateLimiter> low_;        // only in `high` of a pair: its `low`
  HxQueueing::Queue<Job> jobs_;
  std::map<const void*, HxTimer::Alarm> slots_;  // by task; the alarm frees the slot
  bool isRunning_ = false;
};

namespace HxRateLimiters {

Ref<HxRateLimiter> makeRateLimiter(HxQueueing::Order order, size_t maxConcurrent);

struct Pair {
  Ref<HxRateLimiter> high;
  /// Only starts jobs while `high` has no waiting jobs and no occupied slots.
  Ref<HxRateLimiter> low;
};
Pair makeDualRateLimiters(HxQueueing::Order order, size_t maxConcurrent);

}  // namespace HxRateLimiters

}  // namespace talvo
