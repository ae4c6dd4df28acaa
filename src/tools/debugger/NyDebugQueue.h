#pragma once

// Queues for messages between the debugger's hub and the threads that it watches. The mailboxes of
// universes don't serve here, because a halted thread doesn't read its mailbox.

#include <algorithm>
#include <chrono>
#include <deque>
#include <functional>
#include <future>
#include <optional>

#include "core/Mutex.h"

namespace talvo {

template <class T>
class TransitQueue {
 public:
  /// Adds an element to the queue, or drops it if the queue is closed.
  void enqueue(T element) {
    Lock lock(mutex_);
    if (isClosed_) return;
    elements_.push_back(std::move(element));
    arrived_.notifyOne();
  }

  /// Waits until the queue has anything, and takes out the oldest.
  T dequeue() {
    Lock lock(mutex_);
    while (elements_.empty()) arrived_.wait(mutex_);
    return popFront();
  }
  /// Waits at most this many seconds until the queue has anything, and takes out the oldest.
  /// Returns std::nullopt if nothing has come.
  std::optional<T> dequeue(double seconds) {
    Lock lock(mutex_);
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    while (elements_.empty() && arrived_.waitUntil(mutex_, end)) {
    }
    return elements_.empty() ? std::nullopt : std::optional(popFront());
  }

  /// Drops everything in the queue, and all that is added later.
  void close() {
    Lock lock(mutex_);
    isClosed_ = true;
    auto dropped = std::exchange(elements_, {});
    lock.unlock();
  }

 private:
  T popFront() REQUIRES(mutex_) {
    T element = std::move(elements_.front());
    elements_.pop_front();
    return element;
  }

  Mutex mutex_;
  Condition arrived_;
  std::deque<T> elements_ GUARDED_BY(mutex_);
  bool isClosed_ GUARDED_BY(mutex_) = false;
};

/// A function that one thread makes another run. It may only contain values that threads can share.
template <class Owner>
using Task = std::function<void(Owner&)>;

/// Waits for the result of a task. Returns std::nullopt if it doesn't come within this time, or
/// can't come because the thread has ended.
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
