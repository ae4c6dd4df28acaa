#include "core/HxTimer.h"

#include <cmath>
#include <map>

#include "core/Universe.h"

namespace talvo::HxTimer {

namespace {

constexpr double kTicksPerSecond = 16;
constexpr int kPassesWhenEnding = 100;

class Timers final : public ModuleState {
 public:
  /// The key of a waiting callback: its tick, and a number that is unique.
  using Key = std::pair<int64_t, uint64_t>;

  explicit Timers(Universe& universe) : universe_(universe) {
    universe.setPulseHandler(
        [this] { finish(static_cast<int64_t>(std::floor(now() * kTicksPerSecond)), End::due); });
    universe.addTerminateHandler([this] { shutDown(); });
  }
  static Timers& current() { return Universe::current().state<Timers>(); }

  void releaseObjects() override { auto waiting = std::exchange(waiting_, {}); }

  uint64_t add(int64_t tick, std::function<void(End)> callback) {
    if (isShutDown_) throw Error("HxTimer: the thread is ending");
    waiting_.emplace(Key(tick, ++lastNumber_), std::move(callback));
    askForPulse();
    return lastNumber_;
  }

  void cancel(Key key) {
    auto dropped = waiting_.extract(key);  // destroyed last: this may cancel other timers
    askForPulse();
  }

 private:
  void askForPulse() {
    universe_.setPulseAt(waiting_.empty() ? Universe::kNever
                                          : static_cast<double>(waiting_.begin()->first.first) /
                                                kTicksPerSecond);
  }

  /// Calls all callbacks up to `lastTick`. Callbacks that are added meanwhile wait for the next
  /// call.
  void finish(int64_t lastTick, End end) {
    const uint64_t lastNumber = lastNumber_;
    for (auto next = waiting_.begin(); next != waiting_.end() && next->first.first <= lastTick;) {
      const Key key = next->first;
      if (key.second <= lastNumber) {
        auto due = waiting_.extract(next);
        Universe::guarded("a timer", [&] { due.mapped()(end); });
      }
      next = waiting_.upper_bound(key);
    }
    askForPulse();
  }

  void shutDown() {
    for (int pass = 0; !waiting_.empty() && pass < kPassesWhenEnding; pass++)
      finish(std::numeric_limits<int64_t>::max(), End::canceled);
    isShutDown_ = true;
  }

  Universe& universe_;
  std::map<Key, std::function<void(End)>> waiting_;
  uint64_t lastNumber_ = 0;
  bool isShutDown_ = false;
};

std::function<void(End)> whenDue(std::function<void()> work) {
  return [work = std::move(work)](End end) {
    if (end == End::due && work) work();
  };
}

}  // namespace

double now() { return Universe::current().process().clock().monotonic(); }

void afterDelayDo(double seconds, std::function<void()> work) {
  if (!(seconds > 0)) throw Error("HxTimer.afterDelayDo: delay must be a positive number");
  Timers::current().add(dueTick(seconds), whenDue(std::move(work)));
}

int64_t dueTick(double seconds) {
  // A time that no clock ever reaches. It limits very long delays.
  constexpr double kNever = 1e15;
  return static_cast<int64_t>(std::ceil(std::min(kNever, now() + seconds) * kTicksPerSecond));
}

Alarm::Alarm(int64_t tick, std::function<void(End)> callback)
    : tick_(tick), number_(Timers::current().add(tick, std::move(callback))) {}

Alarm& Alarm::operator=(Alarm&& other) noexcept {
  if (this != &other) {
    cancel();
    tick_ = other.tick_;
    number_ = std::exchange(other.number_, 0);
  }
  return *this;
}

void Alarm::cancel() noexcept {
  if (uint64_t number = std::exchange(number_, 0)) Timers::current().cancel({tick_, number});
}

Alarm alarmAfter(double seconds, std::function<void()> work) {
  return {dueTick(seconds), whenDue(std::move(work))};
}

}  // namespace talvo::HxTimer
