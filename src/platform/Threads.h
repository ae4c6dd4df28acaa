#pragma once

// How the logic gets its threads. Each runs one universe.

#include <functional>
#include <string>

namespace talvo {

class Threads {
 public:
  virtual ~Threads() = default;

  /// Starts a thread with a universe of its own. `begin` runs first on it, then its loop, until the
  /// universe is asked to end. `ended`, if given, is called from any thread once nothing of the
  /// thread's state is left.
  virtual void start(std::string name, std::function<void()> begin,
                     std::function<void()> ended = nullptr) = 0;

  enum class Priority { low, normal, high };
  /// How the calling thread is scheduled from now on, as far as the system allows it.
  virtual void setPriority(Priority priority) = 0;

  /// A function that tells any other thread where the calling one is, whatever it does then: its
  /// stack as bytes (Traceback::ofBytes). Empty when it doesn't answer soon, or has ended.
  virtual std::function<std::string()> stackReader() {
    return [] { return std::string(); };
  }
};

}  // namespace talvo
