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

  /// From now on the calling thread runs when the others leave it time.
  virtual void stepBack() {}
};

}  // namespace talvo
