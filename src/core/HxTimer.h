#pragma once

// Work after a delay, on the same thread. Due times are rounded up to ticks, 16 a second, and what
// is due in one tick runs in one go. Nothing runs before its delay has passed.

#include <cstdint>
#include <functional>
#include <utility>

namespace talvo::HxTimer {

/// Runs once, unless the thread ends before. Raises an Error for a delay that isn't positive, and
/// once the thread is ending.
void afterDelayDo(double seconds, std::function<void()> work);

// For what shares a tick or can be canceled, such as promises.

/// The tick in which a delay ends that begins now.
int64_t dueTick(double seconds);

/// How waiting ended: the tick has come, or the thread ends before.
enum class End : bool { due, canceled };

/// Waits for a tick as long as it exists. One that was canceled doesn't wake the thread.
class Alarm {
 public:
  Alarm() = default;
  /// Raises an Error once the thread is ending.
  Alarm(int64_t tick, std::function<void(End)> callback);
  Alarm(Alarm&& other) noexcept : tick_(other.tick_), number_(std::exchange(other.number_, 0)) {}
  Alarm& operator=(Alarm&& other) noexcept;
  ~Alarm() { cancel(); }
  /// The callback goes uncalled.
  void cancel() noexcept;

 private:
  int64_t tick_ = 0;
  uint64_t number_ = 0;  // none
};

}  // namespace talvo::HxTimer
