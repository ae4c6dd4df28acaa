#pragma once

// Timers that run on the thread that sets them. Due times are rounded up to ticks, 16 per second,
// and all timers of one tick run together. A timer never runs early.

#include <cstdint>
#include <functional>
#include <utility>

namespace talvo::HxTimer {

/// Runs the function once after the delay, or never if the thread ends first. Raises an Error if
/// the delay isn't positive, or if the thread's timers have already been shut down.
void afterDelayDo(double seconds, std::function<void()> work);

/// Returns a time in seconds that is only useful for measuring durations. It never goes backwards,
/// as the clock may.
double now();

// For callers whose timers share a tick or can be canceled, such as promises.

/// Returns the tick at which a delay that begins now ends.
int64_t dueTick(double seconds);

/// Why an alarm's callback is called: its tick has come, or the thread ends before that.
enum class End : bool { due, canceled };

/// Calls a callback at a given tick. Destroying the alarm cancels it; a canceled alarm doesn't wake
/// the thread.
class Alarm {
 public:
  Alarm() = default;
  /// Raises an Error if the thread's timers have already been shut down.
  Alarm(int64_t tick, std::function<void(End)> callback);
  Alarm(Alarm&& other) noexcept : tick_(other.tick_), number_(std::exchange(other.number_, 0)) {}
  Alarm& operator=(Alarm&& other) noexcept;
  ~Alarm() { cancel(); }
  /// Drops the callback without calling it.
  void cancel() noexcept;

 private:
  int64_t tick_ = 0;
  uint64_t number_ = 0;  // identifies the waiting callback; 0 if there is none
};

/// Returns an alarm that runs the function once after the delay, or never if the thread ends first.
[[nodiscard]] Alarm alarmAfter(double seconds, std::function<void()> work);

}  // namespace talvo::HxTimer
