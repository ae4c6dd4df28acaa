#include "runtime/workers/HxRateLimiters.h"

#include "core/Universe.h"

namespace talvo {

namespace {

constexpr double kLongestSlot = 15;  // seconds

/// Holds a slot until it is closed. If it is dropped, it closes soon after.
class Turn final : public Closeable {
 public:
  explicit Turn(HxRateLimiter* limiter) : limiter_(limiter) {
    limiter->startedTask(this);
    mustClose();
  }
  std::string_view className() const noexcept override { return "HxRateLimiter turn"; }

 protected:
  void onClose() override { limiter_->finishedTask(this); }

 private:
  const Ref<HxRateLimiter> limiter_;
};

}  // namespace

HxRateLimiter::HxRateLimiter(HxQueueing::Order order, size_t maxConcurrent, Ref<HxRateLimiter> high)
    : maxConcurrent_(maxConcurrent), high_(std::move(high)), jobs_(order) {
  if (high_) high_->low_ = this;
}

Promise<Ref<Closeable>> HxRateLimiter::turnP() {
  auto [promise, resolver] = LkPromises::promiseP(true);
  enqueueTask([this, resolver] {
    if (resolver->canResolvePromise()) resolver->resolve(Outcome::data(make<Turn>(this)));
  });
  return Promise<Ref<Closeable>>(promise);
}

void HxRateLimiter::enqueueTask(std::function<void()> job) {
  if (!job) return;
  jobs_.push(std::move(job));
  run();
}

void HxRateLimiter::startedTask(const void* task) {
  auto [slot, isNew] = slots_.try_emplace(task);
  if (!isNew) return;
  slot->second = HxTimer::alarmAfter(kLongestSlot, [this, task] { finishedTask(task); });
}

void HxRateLimiter::finishedTask(const void* task) {
  slots_.erase(task);
  run();
}

void HxRateLimiter::run() {
  if (high_) return high_->run();
  if (std::exchange(isRunning_, true)) return;
  Ref<HxRateLimiter> alive(this);
  while (std::optional<Job> job = nextJob()) Universe::guarded("a limited task", *job);
  isRunning_ = false;
}

std::optional<HxRateLimiter::Job> HxRateLimiter::nextJob() {
  if (slots_.size() >= maxConcurrent_) return std::nullopt;
  if (!jobs_.isEmpty()) return jobs_.pop();
  Ref<HxRateLimiter> low = low_.lock();
  bool isItsTurn = low && slots_.empty() && low->slots_.size() < maxConcurrent_;
  return isItsTurn ? low->jobs_.pop() : std::nullopt;
}

namespace HxRateLimiters {

Ref<HxRateLimiter> makeRateLimiter(HxQueueing::Order order, size_t maxConcurrent) {
  return make<HxRateLimiter>(order, maxConcurrent, nullptr);
}

Pair makeDualRateLimiters(HxQueueing::Order order, size_t maxConcurrent) {
  auto high = makeRateLimiter(order, maxConcurrent);
  return {high, make<HxRateLimiter>(order, maxConcurrent, high)};
}

}  // namespace HxRateLimiters

}  // namespace talvo
