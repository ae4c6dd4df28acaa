#pragma once

// How the debugger's hub and the threads that it watches reach one another. They can't use the
// mailboxes of universes: a thread that is halted waits right where it is.

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <optional>

namespace talvo {

template <class T>
class TransitQueue {
 public:
  /// Drops the thing if the queue has closed.
  void enqueue(T thing) {
    std::scoped_lock lock(mutex_);
    if (isClosed_) return;
    things_.push_back(std::move(thing));
    hasCome_.notify_one();
  }

  /// The oldest, once there is one.
  T dequeue() {
    std::unique_lock lock(mutex_);
    hasCome_.wait(lock, [this] { return !things_.empty(); });
    return take();
  }
  /// Nothing when none comes within so many seconds.
  std::optional<T> dequeue(double seconds) {
    std::unique_lock lock(mutex_);
    if (!hasCome_.wait_for(lock, std::chrono::duration<double>(seconds),
                           [this] { return !things_.empty(); }))
      return std::nullopt;
    return take();
  }

  /// Nobody will take anything any more.
  void close() {
    std::unique_lock lock(mutex_);
    isClosed_ = true;
    auto dropped = std::exchange(things_, {});
    lock.unlock();
  }

 private:
  T take() {
    T thing = std::move(things_.front());
    things_.pop_front();
    return thing;
  }

  std::mutex mutex_;
  std::condition_variable hasCome_;
  std::deque<T> things_;
  bool isClosed_ = false;
};

/// What one thread has another do. It may carry whatever threads can share.
template <class Owner>
using Errand = std::function<void(Owner&)>;

/// The answer to an errand; nothing when it doesn't come within so many seconds, or never can.
template <class T>
std::optional<T> waitFor(std::future<T> answer, double seconds) {
  constexpr double kLongest = 1e6;  // an endless time would overflow the clock
  if (answer.wait_for(std::chrono::duration<double>(std::min(seconds, kLongest))) !=
      std::future_status::ready)
    return std::nullopt;
  try {
    return answer.get();
  } catch (const std::future_error&) {
    return std::nullopt;
  }
}

}  // namespace talvo
