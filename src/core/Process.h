#pragma once

// What the threads of a process share. There are no mutable globals: a process holds its clock, its
// console, the platform services it was given, its registry of modules, and whatever else threads
// meet in. Everything here may be called from any thread.

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/Error.h"

namespace talvo {

class Clock {
 public:
  virtual ~Clock() = default;
  /// Seconds since 2001-01-01T00:00:00Z.
  virtual double now() const = 0;
  /// Seconds since some moment in the past; never goes back.
  virtual double monotonic() const = 0;
};

/// One address for each type, to look things up by type.
template <class T>
inline constexpr char kTypeTag = 0;
using TypeKey = const char*;

class HostDebugger;
class ModuleRegistry;

class Process {
 public:
  struct Options {
    /// Outlives the process.
    const Clock& clock;
    /// Writes one piece of diagnostic output; called by one thread at a time.
    std::function<void(std::string_view line)> print;
    /// Adds checks, tracebacks and messages.
    bool debug = false;
    /// A build for customers: no dumps, no troubleshooting output.
    bool distribution = false;
  };
  explicit Process(Options options);
  ~Process();
  Process(const Process&) = delete;
  Process& operator=(const Process&) = delete;

  const Clock& clock() const noexcept { return options_.clock; }
  /// When the process began, on the monotonic clock.
  double startedAt() const noexcept { return startedAt_; }
  bool debug() const noexcept { return options_.debug; }
  bool distribution() const noexcept { return options_.distribution; }
  /// The host's console: unconditional, one line at a time.
  void print(std::string_view line);

  ModuleRegistry& modules() noexcept { return *modules_; }

  /// Null without one.
  HostDebugger* debugger() const noexcept { return debugger_.load(std::memory_order_acquire); }
  /// The debugger outlives the process's threads, or is taken away when they have gone.
  void setDebugger(HostDebugger* debugger) noexcept { debugger_ = debugger; }

  /// The main thread has gone: the others are to finish what they do, and end. Said by whoever gave
  /// the process its threads.
  void end();
  /// Calls when the process ends, from any thread; at once if that was before.
  void whenEnding(std::function<void()> action);

  /// Hands the process its platform service for interface I; done before any thread starts.
  template <class I>
  void provide(std::shared_ptr<I> service) {
    std::shared_ptr<void> previous = std::move(service);
    std::scoped_lock lock(mutex_);
    previous.swap(things_[&kTypeTag<I>]);
  }
  /// The platform service for interface I. Raises an Error when the process was given none.
  template <class I>
  I& use() const {
    std::scoped_lock lock(mutex_);
    auto found = things_.find(&kTypeTag<I>);
    if (found == things_.end()) failToUse(typeid(I).name());
    return *static_cast<I*>(found->second.get());
  }

  /// The one T that all threads share, made on first use; T sees to its own locking.
  template <class T>
  T& shared() {
    std::scoped_lock lock(mutex_);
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
  std::mutex printing_;
  mutable std::recursive_mutex mutex_;
  std::unordered_map<TypeKey, std::shared_ptr<void>> things_;
  std::unique_ptr<ModuleRegistry> modules_;
  std::vector<std::function<void()>> whenEnding_;
  bool isEnding_ = false;
  std::atomic<HostDebugger*> debugger_ = nullptr;
};

}  // namespace talvo
