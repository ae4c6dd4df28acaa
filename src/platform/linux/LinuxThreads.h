#pragma once

// Real threads and the real clock.

#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <thread>

#include "core/Mutex.h"
#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo {

class SystemClock final : public Clock {
 public:
  /// 2001-01-01T00:00:00Z, where this system's times begin, in seconds since 1970.
  static constexpr double kUnixTimeOf2001 = 978307200;

  double now() const override;
  double monotonic() const override;
};

/// Runs a universe on the thread that creates this object.
class ThreadLoop {
 public:
  ThreadLoop(Process& process, std::string name);
  Universe& universe() noexcept { return universe_; }
  /// Runs the event loop until the universe is asked to end. The universe itself isn't ended here.
  void run();
  /// Runs the event loop until `isOver` returns true. `isOver` is called before each round. Don't
  /// call this in a callback for values: no value changes until the callback has returned.
  void runUntil(const std::function<bool()>& isOver);

 private:
  void wake();
  void sleepUntil(double due);

  Mutex mutex_;
  Condition wakeUp_;
  std::atomic<bool> woken_ = false;
  std::atomic<bool> asleep_ = false;
  Universe universe_;
};

class LinuxThreads final : public Threads {
 public:
  /// Provides threads to the process. Create this object right after the process, so that it is
  /// destroyed first. `patience` is how many seconds the destructor waits for the next thread to
  /// end.
  explicit LinuxThreads(Process& process, double patience = 10);
  /// Ends the process and waits until all threads have ended. If a thread hangs in a system call,
  /// such as for a disconnected network volume, the program exits without it after `patience`
  /// seconds.
  ~LinuxThreads() override;

  void start(std::string name, std::function<void()> begin, std::function<void()> ended) override;
  void setPriority(Priority priority) override;
  std::function<std::string()> stackReader() override;

 private:
  struct Started {
    std::string name;
    std::thread thread;
  };
  void joinEnded() REQUIRES(mutex_);

  Process& process_;
  const std::chrono::duration<double> patience_;
  Mutex mutex_;
  Condition hasEnded_;  // notified when a thread has ended
  std::list<Started> threads_ GUARDED_BY(mutex_);
  std::list<std::thread::id> ended_ GUARDED_BY(mutex_);
};

}  // namespace talvo
