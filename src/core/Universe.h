#pragma once

// The isolated state of one thread: its objects, its modules' states and its loop. Universes share
// nothing; what a process shares belongs to its Process, and only messages travel between threads.
//
// Whoever runs a thread makes a universe on it, enters it and calls `round` whenever `nextDue` says
// so or its waker was called; platform/ does that with real threads and in the simulated world.
//
// A universe ends in three steps: the terminate handlers run while everything still works; then
// every module's state lets go of its objects, repeatedly, until none is alive; only then are the
// states freed.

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

/// What a module keeps for each thread.
class ModuleState {
 public:
  virtual ~ModuleState() = default;
  /// The universe ends: drop every object held here. Called again while any object is alive.
  virtual void letGo() {}
};

class Universe {
 public:
  static constexpr double kNever = std::numeric_limits<double>::infinity();

  /// `wake` is called from any thread when a message has come and `round` should be called.
  Universe(
      Process& process, std::string name, std::function<void()> wake = [] {});
  ~Universe();
  Universe(const Universe&) = delete;
  Universe& operator=(const Universe&) = delete;

  /// The universe that runs on this thread.
  static Universe& current() noexcept {
#ifndef NDEBUG
    if (!current_) failAt("No universe runs on this thread");
#endif
    return *current_;
  }
  static bool exists() noexcept { return current_ != nullptr; }

  /// Makes a universe the current one of this thread for as long as this object lives.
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

  /// The module state of type T, made on first use.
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

  // The loop.

  /// One round: what waited when it began (urgent notifications, then at most 100 messages), then a
  /// due pulse, then one idle step if nothing waits.
  void round();
  /// When `round` has something to do, on the process's monotonic clock; `kNever` if only a message
  /// can bring work.
  double nextDue() const;
  /// Runs rounds until there is nothing left to do now.
  void runUntilQuiet();
  /// Asks whoever runs the thread to end the universe after this round.
  void requestEnd() noexcept { endRequested_ = true; }
  bool isEndRequested() const noexcept { return endRequested_; }

  /// Every handler for a kind of message sees each message of that kind, in the order in which the
  /// handlers came.
  void addMessageHandler(Message::Kind kind, std::function<void(Message&)> handler);
  void setIdleHandler(std::function<void()> handler) { idleHandler_ = std::move(handler); }
  void requestIdle() noexcept { idleRequested_ = true; }
  void setPulseHandler(std::function<void()> handler) { pulseHandler_ = std::move(handler); }
  /// Calls the pulse handler once, as soon as the monotonic clock has reached that time. A later
  /// call of this takes the place of the one before.
  void setPulseAt(double time) noexcept { pulseAt_ = time; }
  void addTerminateHandler(std::function<void()> handler);
  /// For work that sees to what was left behind: it runs after a request, at the next idle step or
  /// at the latest after 1,000 messages.
  void addHousekeeping(std::function<void()> work) { housekeeping_.push_back(std::move(work)); }
  void requestHousekeeping() noexcept { housekeepingRequested_ = true; }
  void keepHouse();
  /// How many messages have come so far.
  uint64_t messagesDelivered() const noexcept { return messagesDelivered_; }

  /// Runs work whose failure must not stop what comes after it. An error shows in debug mode only:
  /// whoever waits for a result is told by the engine that runs the work. Inlined, since each value
  /// that reaches a sink goes through this.
  template <class F>
  [[gnu::always_inline]] static void guarded(std::string_view what, F&& work) noexcept {
    try {
      work();
    } catch (...) {
      reportError(what);
    }
  }

  // What lives.

  /// Keeps an object until the generation after this one has begun: for caches that would otherwise
  /// forget at once. A generation ends at the first idle step, or housekeeping, at least a second
  /// after the last ended; memory that has become free goes back to the system then.
  void keepForAGeneration(Ref<Counted> object) { young_.push_back(std::move(object)); }
  void endGeneration();
  /// How many generations have ended.
  uint64_t generation() const noexcept { return generation_; }

  /// Seconds since the universe was made.
  double age() const { return process_.clock().monotonic() - begun_; }
  /// What the small objects of this universe take now, and took at most; larger memory isn't
  /// counted.
  size_t bytesInUse() const noexcept { return pool_.bytesInUse(); }
  size_t peakBytesInUse() const noexcept { return pool_.peakBytesInUse(); }

  /// How many objects of each class are alive.
  std::map<std::string, size_t, std::less<>> liveObjects() const;
  Object* firstAlive() const noexcept { return alive_; }

  /// Ends the universe; done once, at the latest by the destructor. Gives what is still alive
  /// afterwards, which is a leak.
  std::map<std::string, size_t, std::less<>> end();
  bool hasEnded() const noexcept { return ended_; }

 private:
  friend class Counted;
  friend class Object;
  /// Ends the process and says where it was: for misuse that would corrupt it.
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

  Pool pool_;  // first, since all that follows lies in it
  Process& process_;
  std::string name_;
  std::shared_ptr<Mailbox> mailbox_;

  std::array<Slot, 256> slots_;  // the fast way to a state; states_ owns them
  std::vector<std::pair<TypeKey, std::unique_ptr<ModuleState>>> states_;

  // Lists, since a handler may add others while it runs.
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
  uint64_t housekeepingAt_;  // so many messages

  Object* alive_ = nullptr;
  size_t tables_ = 0;  // alive; they are many, so they are only counted
  std::vector<Ref<Counted>> young_;
  std::vector<Ref<Counted>> old_;
  const double begun_;
  double generationEnded_;
  uint64_t generation_ = 0;
  unsigned teardownDepth_ = 0;
  std::vector<Counted*> teardownQueue_;
};

}  // namespace talvo
