#pragma once

// Everything that the threads of a process share: the clock, the console, the platform services,
// the registry of modules, and any other object that several threads use. There are no mutable
// globals. All functions can be called from any thread.

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/Error.h"
#include "core/Mutex.h"

namespace talvo {

/// The source of time. Tests replace it with a simulated clock.
class Clock {
 public:
  virtual ~Clock() = default;
  /// Seconds since 2001-01-01T00:00:00Z.
  virtual double now() const = 0;
  /// Seconds since some fixed moment in the past. Never goes backwards.
  virtual double monotonic() const = 0;
};

/// A unique address for each type, used as a key to look up objects by their type.
template <class T>
inline constexpr char kTypeTag = 0;
using TypeKey = const char*;

class HostDebugger;
class ModuleRegistry;

class Process {
 public:
  struct Options {
    /// Must exist longer than the process object.
    const Clock& clock;
    /// Writes one message to the console. Never called by two threads at once.
    std::function<void(std::string_view line)> print;
    /// Enables additional checks, stack traces and messages.
    bool debug = false;
    /// Whether this is a release build for customers, which writes no dumps and no troubleshooting
    /// output.
    bool distribution = false;
  };
  explicit Process(Options options);
  ~Process();
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  const Clock& clock() const noexcept { return options_.clock; }
  /// The time at which the process started, on the monotonic clock.
  double startedAt() const noexcept { return startedAt_; }
  bool debug() const noexcept { return options_.debug; }
  bool distribution() const noexcept { return options_.distribution; }
  /// Prints a message to the host's console, whatever the log levels.
  void print(std::string_view line);

  ModuleRegistry& modules() noexcept { return *modules_; }

  /// The attached debugger; null if there is none.
  HostDebugger* debugger() const noexcept { return debugger_.load(std::memory_order_acquire); }
  /// Attaches a debugger, or detaches it if null. The debugger must exist until it is detached or
  /// all threads of the process have ended.
  void setDebugger(HostDebugger* debugger) noexcept { debugger_ = debugger; }

  /// Tells the process that it is ending, and runs the callbacks of `whenEnding`, so that the
  /// remaining threads finish their work and end. Called after the main thread has ended, by the
  /// code that created the threads.
  void end();
  /// Registers a callback that runs when `end` is called, on the thread that calls it. If the
  /// process is already ending, the callback runs immediately.
  void whenEnding(std::function<void()> action);

  /// Registers the platform's implementation of interface I. Call it before any thread starts.
  template <class I>
  void provide(std::shared_ptr<I> service) {
    std::shared_ptr<void> previous = std::move(service);
    Lock lock(mutex_);
    previous.swap(things_[&kTypeTag<I>]);
  }
  /// Returns the platform's implementation of interface I. Raises an Error if none was provided.
  template <class I>
  I& platform() const {
    Lock lock(mutex_);
    auto found = things_.find(&kTypeTag<I>);
    if (found == things_.end()) failToUse(typeid(I).name());
    return *static_cast<I*>(found->second.get());
  }

  /// Returns the process's only object of type T, creating it on the first call. T must do its own
  /// locking.
  template <class T>
  T& shared() {
    Lock lock(mutex_);
    auto& thing = things_[&kTypeTag<T>];
    if (!thing) {
      if constexpr (std::is_constructible_v<T, Process&>) {
        thing = std::make_shared<T>(*this);
      } else {
        thing = std::make_shared<T>();
      }
    }
    return *static_cast<T*>(thing.get());
  }

 private:
  [[noreturn]] static void failToUse(const char* interfaceName);

  Options options_;
  double startedAt_;
  Mutex printing_;  // held while a message is printed
  mutable RecursiveMutex mutex_;
  std::unordered_map<TypeKey, std::shared_ptr<void>> things_ GUARDED_BY(mutex_);
  std::unique_ptr<ModuleRegistry> modules_;
  std::vector<std::function<void()>> whenEnding_ GUARDED_BY(mutex_);
  bool isEnding_ GUARDED_BY(mutex_) = false;
  std::atomic<HostDebugger*> debugger_ = nullptr;
};

}  // namespace talvo
