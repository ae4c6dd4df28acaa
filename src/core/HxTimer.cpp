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
  explicit Timers(Universe& universe) : universe_(universe) {
    universe.setPulseHandler(
        [this] { finish(static_cast<int64_t>(std::floor(now() * kTicksPerSecond)), End::due); });
    universe.addTerminateHandler([this] { shutDown(); });
  }
  static Timers& current() { return Universe::current().state<Timers>(); }

  void letGo() override { auto waiting = std::exchange(waiting_, {}); }

  double now() const { return universe_.process().clock().monotonic(); }

  Ref<Alarm::Entry> add(int64_t tick, std::function<void(End)> callback) {
    if (isShutDown_) throw Error("HxTimer: the thread is ending");
    auto& entries = waiting_[tick];
    if (entries.empty()) universe_.requestPulseAt(static_cast<double>(tick) / kTicksPerSecond);
    // Who cancels and waits again, as for a pause in a stream of events, leaves nothing behind.
    while (!entries.empty() && !entries.back()->callback) entries.pop_back();
    auto entry = make<Alarm::Entry>();
    entry->callback = std::move(callback);
    entries.push_back(entry);
    return entry;
  }

 private:
  /// Calls everything up to a tick. What the callbacks add waits for another call.
  void finish(int64_t lastTick, End end) {
    std::vector<Ref<Alarm::Entry>> entries;
    while (!waiting_.empty() && waiting_.begin()->first <= lastTick) {
      std::ranges::move(waiting_.begin()->second, std::back_inserter(entries));
      waiting_.erase(waiting_.begin());
    }
    for (const auto& entry : entries)
      if (auto callback = std::exchange(entry->callback, nullptr))
        universe_.guarded("a timer", [&] { callback(end); });
  }

  void shutDown() {
    for (int pass = 0; !waiting_.empty() && pass < kPassesWhenEnding; pass++)
      finish(std::numeric_limits<int64_t>::max(), End::canceled);
    isShutDown_ = true;
  }

  Universe& universe_;
  std::map<int64_t, std::vector<Ref<Alarm::Entry>>> waiting_;
  bool isShutDown_ = false;
};

}  // namespace

void afterDelayDo(double seconds, std::function<void()> work) {
  if (!(seconds > 0)) throw Error("HxTimer.afterDelayDo: delay must be a positive number");
  Timers::current().add(dueTick(seconds), [work = std::move(work)](End end) {
    if (end == End::due && work) work();
  });
}

int64_t dueTick(double seconds) {
  // Later than any clock reaches, whatever the delay.
  constexpr double kNever = 1e15;
  return static_cast<int64_t>(
      std::ceil(std::min(kNever, Timers::current().now() + seconds) * kTicksPerSecond));
}

Alarm::Alarm(int64_t tick, std::function<void(End)> callback)
    : entry_(Timers::current().add(tick, std::move(callback))) {}

Alarm& Alarm::operator=(Alarm&& other) noexcept {
  if (this != &other) {
    cancel();
    entry_ = std::move(other.entry_);
  }
  return *this;
}

void Alarm::cancel() noexcept {
  // Dropping the callback may drop this alarm.
  if (auto entry = std::exchange(entry_, nullptr)) std::exchange(entry->callback, nullptr);
}

}  // namespace talvo::HxTimer
