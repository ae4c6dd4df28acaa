#pragma once

// How the debugger's hub and the threads that it watches reach one another. They can't use the
// mailboxes of universes: a thread that is halted waits right where it is.

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace talvo {

template <class T>
class TransitQueue {
 public:
  void enqueue(T thing) {
    std::scoped_lock lock(mutex_);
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

 private:
  T take() {
    T thing = std::move(things_.front());
    things_.pop_front();
    return thing;
  }

  std::mutex mutex_;
  std::condition_variable hasCome_;
  std::deque<T> things_;
};

/// What one thread has another do. It may carry whatever threads can share.
template <class Owner>
using Errand = std::function<void(Owner&)>;

}  // namespace talvo
