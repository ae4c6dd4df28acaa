#pragma once

// The interface for starting threads. Each thread runs one universe.

#include <functional>
#include <string>

namespace talvo {

class Threads {
 public:
  virtual ~Threads() = default;

  /// Starts a thread with its own universe. The thread first calls `begin` and then runs its event
  /// loop until the universe is asked to end. `ended` is called when everything that belongs to the
  /// thread has been destroyed; it may be called on any thread.
  virtual void start(std::string name, std::function<void()> begin,
                     std::function<void()> ended = nullptr) = 0;

  enum class Priority { low, normal, high };
  /// Sets the priority of the calling thread, as far as the system allows it.
  virtual void setPriority(Priority priority) = 0;

  /// Returns a function that reads the calling thread's stack at any later time, even if the thread
  /// hangs. The function is called on another thread, and returns the bytes for Traceback::ofBytes.
  /// It returns an empty text if the thread doesn't answer soon or has ended.
  virtual std::function<std::string()> stackReader() {
    return [] { return std::string(); };
  }
};

}  // namespace talvo
