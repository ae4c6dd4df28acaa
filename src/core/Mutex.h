#pragma once

// Locks that the compiler checks. A member that several threads use says which mutex guards it, and
// a function that needs a locked mutex says which one:
//
//   class Counter {
//    public:
//     void add() {
//       Lock lock(mutex_);
//       ++count_;
//     }
//    private:
//     void reset() REQUIRES(mutex_) { count_ = 0; }
//     Mutex mutex_;
//     int count_ GUARDED_BY(mutex_) = 0;
//   };
//
// Code that uses such a member or function without the lock doesn't compile. Only constructors and
// destructors aren't checked. A lambda that is called under a lock needs REQUIRES as well, since the
// compiler looks at each lambda on its own. To wait for another thread, use a loop:
//
//   Lock lock(mutex_);
//   while (count_ == 0) hasChanged_.wait(mutex_);

#include <chrono>
#include <condition_variable>
#include <mutex>

#define GUARDED_BY(mutex) __attribute__((guarded_by(mutex)))
#define REQUIRES(mutex) __attribute__((requires_capability(mutex)))

namespace talvo {

/// A mutex of the standard library, whose type is M.
template <class M>
class __attribute__((capability("mutex"))) CheckedMutex {
 public:
  void lock() __attribute__((acquire_capability())) { mutex_.lock(); }
  void unlock() __attribute__((release_capability())) { mutex_.unlock(); }

 private:
  friend class Condition;
  M mutex_;
};
using Mutex = CheckedMutex<std::mutex>;
/// A mutex that a thread can lock again while it holds it.
using RecursiveMutex = CheckedMutex<std::recursive_mutex>;

/// Holds a mutex until the end of the block, or until `unlock`.
template <class M>
class __attribute__((scoped_lockable)) Lock {
 public:
  explicit Lock(M& mutex) __attribute__((acquire_capability(mutex))) : mutex_(mutex) {
    mutex.lock();
  }
  ~Lock() __attribute__((release_capability())) {
    if (isLocked_) mutex_.unlock();
  }
  Lock(const Lock&) = delete;
  Lock& operator=(const Lock&) = delete;

  void unlock() __attribute__((release_capability())) {
    mutex_.unlock();
    isLocked_ = false;
  }

 private:
  M& mutex_;
  bool isLocked_ = true;
};

/// Lets threads wait until another one notifies them. Waiting can also end without a notification.
class Condition {
 public:
  void notifyOne() noexcept { condition_.notify_one(); }
  void notifyAll() noexcept { condition_.notify_all(); }

  /// Unlocks the mutex while it waits.
  void wait(Mutex& mutex) REQUIRES(mutex) {
    std::unique_lock lock(mutex.mutex_, std::adopt_lock);
    condition_.wait(lock);
    lock.release();
  }
  using Time = std::chrono::time_point<std::chrono::steady_clock, std::chrono::duration<double>>;
  /// Like `wait`, but waits at most until this time. Returns false if the time has come.
  bool waitUntil(Mutex& mutex, Time end) REQUIRES(mutex) {
    std::unique_lock lock(mutex.mutex_, std::adopt_lock);
    const auto status = condition_.wait_until(
        lock, std::chrono::time_point_cast<std::chrono::steady_clock::duration>(end));
    lock.release();
    return status == std::cv_status::no_timeout;
  }

 private:
  std::condition_variable condition_;
};

}  // namespace talvo
