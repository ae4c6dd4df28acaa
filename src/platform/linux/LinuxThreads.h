#pragma once

// Real threads and the real clock.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

#include "core/Universe.h"
#include "platform/Threads.h"

namespace talvo {

class SystemClock final : public Clock {
 public:
  /// Where the system's times begin, as Linux counts.
  static constexpr double kUnixTimeOf2001 = 978307200;

  double now() const override;
  double monotonic() const override;
};

/// Runs one universe on the thread that makes it.
class ThreadLoop {
 public:
  ThreadLoop(Process& process, std::string name);
  Universe& universe() noexcept { return universe_; }
  /// Runs until the universe is asked to end; it is still whole afterwards.
  void run();
  /// Runs until that holds, which is asked after each round.
  void runUntil(const std::function<bool()>& isOver);

 private:
  void wake();
  void sleepUntil(double due);

  std::mutex mutex_;
  std::condition_variable wakeUp_;
  std::atomic<bool> woken_ = false;
  std::atomic<bool> asleep_ = false;
  Universe universe_;
};

class LinuxThreads final : public Threads {
 public:
  /// Becomes the process's threads. Make it right after the process, so that it goes first. In the
  /// end it waits for so many seconds until the next thread ends.
  explicit LinuxThreads(Process& process, double patience = 10);
  /// Ends the process, and waits until every thread has ended. One that hangs in the system, as on
  /// a network volume that is gone, would never: then the program exits at once.
  ~LinuxThreads() override;

  void start(std::string name, std::function<void()> begin, std::function<void()> ended) override;
  void setPriority(Priority priority) override;
  std::function<std::string()> stackReader() override;

 private:
  struct Started {
    std::string name;
    std::thread thread;
  };
  void joinEnded();

  Process& process_;
  const std::chrono::duration<double> patience_;
  std::mutex mutex_;
  std::condition_variable hasEnded_;  // a thread
  std::list<Started> threads_;
  std::list<std::thread::id> ended_;
};

}  // namespace talvo
