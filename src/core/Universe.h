#pragma once

// A universe is the isolated state of one thread: its objects, the states of its modules, and its
// event loop. Universes share nothing. What all threads of a process share belongs to the Process,
// and threads communicate only by messages.
//
// The code that runs a thread creates its universe, enters it (see `Entered`), and calls `round` at
// the time that `nextDue` returns and whenever `wake` was called. platform/ does this with real
// threads and in the simulated world.
//
// A universe ends in three steps. First the terminate handlers run, while everything still works.
// Then all module states release their objects, repeatedly, until no object is alive. Only then are
// the states freed, since objects of one module may still use the state of another.

#include <array>
#include <functional>
#include <limits>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "core/Mailbox.h"
#include "core/Process.h"

namespace talvo {

/// Base class of the state that a module keeps for each thread.
class ModuleState {
 public:
  virtual ~ModuleState() = default;
  /// Called when the universe ends: release every object held here. Called again as long as any
  /// object is alive.
  virtual void releaseObjects() {}
};

class Universe {
 public:
  static constexpr double kNever = std::numeric_limits<double>::infinity();

  /// `wake` is called when a message has arrived and `round` has to be called. It may be called on
  /// any thread, and must not use the mailbox.
  Universe(
      Process& process, std::string name, std::function<void()> wake = [] {});
  ~Universe();
  Universe(const Universe&) = delete;
  Universe& operator=(const Universe&) = delete;

  /// The universe that is running on this thread. There must be one; see `exists`.
  static Universe& current() noexcept {
#ifndef NDEBUG
    if (!current_) failAt("No universe runs on this thread");
#endif
    return *current_;
  }
  /// Returns whether a universe is running on this thread.
  static bool exists() noexcept { return current_ != nullptr; }

  /// Makes a universe the current one on this thread until this object is destroyed.
  class Entered {
   public:
    explicit Entered(Universe& universe) noexcept : previous_(std::exchange(current_, &universe)) {}
    ~Entered() { current_ = previous_; }
    Entered(const Entered&) = delete;

   private:
    Universe* previous_;
  };

  Process& process() noexcept { return process_; }
  const std::string& name() const noexcept { return name_; }
  const std::shared_ptr<Mailbox>& mailbox() const noexcept { return mailbox_; }

  /// Returns this universe's only object of type T, which holds a module's state. It is created on
  /// the first call.
  template <class T>
  T& state() {
    Slot& slot = slots_[(reinterpret_cast<uintptr_t>(&kTypeTag<T>)) & (slots_.size() - 1)];
    if (slot.key == &kTypeTag<T>) return *static_cast<T*>(slot.state);
    return static_cast<T&>(findState(&kTypeTag<T>, [](Universe& universe) {
      if constexpr (std::is_constructible_v<T, Universe&>) {
        return std::unique_ptr<ModuleState>(new T(universe));
      } else {
        return std::unique_ptr<ModuleState>(new T());
      }
    }));
  }

  // The event loop.

  /// Runs one round of the loop: the urgent messages that are waiting, then at most 100 others,
  /// then the pulse handler if it is due. If no message is waiting after that, one idle step
  /// follows.
  void round();
  /// Returns the time at which `round` has to be called next, on the process's monotonic clock.
  /// Returns `kNever` if only a new message can bring work.
  double nextDue() const;
  /// Calls `round` until there is nothing left to do now. Doesn't wait for timers.
  void runUntilQuiet();
  /// Asks the code that runs this thread to end the universe after the current round.
  void requestEnd() noexcept { endRequested_ = true; }
  bool isEndRequested() const noexcept { return endRequested_; }

  /// Adds a handler for one kind of message. Each handler for a kind receives every message of that
  /// kind. Handlers are called in the order in which they were added.
  void addMessageHandler(Message::Kind kind, std::function<void(Message&)> handler);
  /// Sets the function that runs in an idle step after `requestIdle` was called.
  void setIdleHandler(std::function<void()> handler) { idleHandler_ = std::move(handler); }
  void requestIdle() noexcept { idleRequested_ = true; }
  /// Sets the function that runs at the time given to `setPulseAt`.
  void setPulseHandler(std::function<void()> handler) { pulseHandler_ = std::move(handler); }
  /// Schedules one call of the pulse handler, for when the monotonic clock reaches `time`. Replaces
  /// the time that was set before.
  void setPulseAt(double time) noexcept { pulseAt_ = time; }
  /// Adds a function that runs when the universe ends, while everything still works.
  void addTerminateHandler(std::function<void()> handler);
  /// Adds a function that cleans up, such as one that closes dropped objects. It runs after
  /// `requestHousekeeping` was called: at the next idle step, or after 1,000 messages at the
  /// latest.
  void addHousekeeping(std::function<void()> work) { housekeeping_.push_back(std::move(work)); }
  void requestHousekeeping() noexcept { housekeepingRequested_ = true; }
  /// Runs all functions that `addHousekeeping` has added, without waiting for the next idle step.
  void runHousekeeping();
  /// The number of messages delivered so far.
  uint64_t messagesDelivered() const noexcept { return messagesDelivered_; }

  /// Runs `work` and catches every exception, so that the caller can go on. An error is printed the
  /// first time; in debug mode, each time. Always inlined, because it runs for each value that
  /// reaches a sink.
  template <class F>
  [[gnu::always_inline]] static void guarded(std::string_view what, F&& work) noexcept {
    try {
      work();
    } catch (...) {
      reportError(what);
    }
  }

  // Living objects and their memory.

  /// Keeps an object alive until the end of the next generation. Used by caches, which would
  /// otherwise forget an object as soon as nobody else uses it. A generation lasts at least one
  /// second, and ends at the next idle step or housekeeping after that. Unused memory is returned
  /// to the system then.
  void keepForAGeneration(Ref<Counted> object) { young_.push_back(std::move(object)); }
  /// Ends the current generation now, such as in a test.
  void endGeneration();
  /// The number of generations that have ended.
  uint64_t generation() const noexcept { return generation_; }

  /// Seconds since the universe was created.
  double age() const { return process_.clock().monotonic() - begun_; }
  /// The number of bytes that the objects of this universe use now. Only objects allocated through
  /// the universe's pool are counted.
  size_t bytesInUse() const noexcept { return pool_.bytesInUse(); }
  /// The highest value that `bytesInUse` has had.
  size_t peakBytesInUse() const noexcept { return pool_.peakBytesInUse(); }

  /// Returns the number of living objects of each class.
  std::map<std::string, size_t, std::less<>> liveObjects() const;
  /// The first living object; `Object::nextAlive` leads to the others.
  Object* firstAlive() const noexcept { return alive_; }

  /// Ends the universe, unless it has ended already. The destructor calls this too. Returns the
  /// objects that are still alive afterwards, which have leaked, as a number for each class.
  std::map<std::string, size_t, std::less<>> end();
  bool hasEnded() const noexcept { return ended_; }

 private:
  friend class Counted;
  friend class Object;
  /// Prints an error message and a stack trace, then aborts the program. For misuse that would
  /// corrupt memory.
  [[noreturn]] static void failAt(const std::string& misuse) noexcept;
  friend class TableStorage;
  friend class Pool;
  struct Slot {
    TypeKey key = nullptr;
    ModuleState* state = nullptr;
  };
  using StateMaker = std::unique_ptr<ModuleState> (*)(Universe&);
  ModuleState& findState(TypeKey key, StateMaker make);
  void deliver(Message& message);
  static void reportError(std::string_view what) noexcept;
  void stepIdly();
  bool isPulseDue() const;
  double generationEnds() const;
  bool isGenerationOver() const;

  static constinit thread_local Universe* current_;

  Pool pool_;  // first, since the members below allocate from it
  Process& process_;
  std::string name_;
  std::shared_ptr<Mailbox> mailbox_;

  std::array<Slot, 256> slots_;  // a cache for fast access to the states, which `states_` owns
  std::vector<std::pair<TypeKey, std::unique_ptr<ModuleState>>> states_;

  // These are std::lists, so that a handler can add others while it runs.
  std::array<std::list<std::function<void(Message&)>>, 5> messageHandlers_;
  std::function<void()> idleHandler_;
  std::function<void()> pulseHandler_;
  std::list<std::function<void()>> terminateHandlers_;
  std::list<std::function<void()>> housekeeping_;
  double pulseAt_ = kNever;
  bool idleRequested_ = false;
  bool housekeepingRequested_ = false;
  bool endRequested_ = false;
  bool ended_ = false;
  uint64_t messagesDelivered_ = 0;
  uint64_t housekeepingAt_;  // the value of `messagesDelivered_` at which it is due

  Object* alive_ = nullptr;
  size_t tables_ = 0;  // number of living tables, which are too many for a list
  std::vector<Ref<Counted>> young_;
  std::vector<Ref<Counted>> old_;
  const double begun_;
  double generationEnded_;
  uint64_t generation_ = 0;
  unsigned teardownDepth_ = 0;
  std::vector<Counted*> teardownQueue_;
};

}  // namespace talvo
