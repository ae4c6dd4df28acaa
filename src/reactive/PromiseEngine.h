#pragma once

// The engine that runs the callbacks of a thread's promises in the right order. Only the
// implementation of promises includes this file.

#include <queue>

#include "core/Universe.h"
#include "reactive/LkPromises.h"

namespace talvo {

class PromiseEngine final : public ModuleState {
 public:
  explicit PromiseEngine(Universe& universe);
  static PromiseEngine& current() { return Universe::current().state<PromiseEngine>(); }
  void releaseObjects() override;

  uint64_t nextSequence() noexcept { return ++sequence_; }

  // Resolving promises and running callbacks.

  /// Resolves the promise with this outcome. Its targets are added to the queue, and run in
  /// `drain`.
  void setOutcome(LkPromise& promise, Outcome outcome);
  /// Resolves the promise as `resolution` says. `source` is the outcome that the callback was
  /// given.
  void resolve(LkPromise& promise, Resolution&& resolution, const Outcome& source);
  void cancel(LkPromise& promise);
  /// Raises an Error if the promise can't be resolved this way, such as with itself.
  static void check(const LkPromise& promise, const Resolution& resolution);
  /// Runs all waiting callbacks. Does nothing if that is already happening.
  void drain();
  /// Adds the action's callback to the queue.
  void enqueue(LkPromiseAction& action) { actions_.push(action); }

  /// Returns the promise that a resolution refers to. For an outcome, returns a promise that has
  /// resolved with it; for a callback without a result, one that has resolved without data.
  static AnyPromise promiseOf(const Resolution& resolution);
  static Ref<LkPromise> resolved(Outcome outcome);

  // Links between promises and their targets.

  /// Makes `target` take its outcome from `source`, immediately if `source` has resolved.
  void connect(PromiseTarget& target, LkPromise& source);
  static void unlink(PromiseTarget& target) noexcept;
  /// Removes the target from its source's list. The target still keeps the source alive.
  static void forget(PromiseTarget& target) noexcept;
  void setPriority(PromiseTarget& target, double priority);
  /// Lowers the promise's priority to the highest one of its remaining targets.
  void lowerPriority(LkPromise& promise) {
    setPriority(promise, promise.highestPriority(promise.priority_));
  }

  static Ref<LkPromise> forResolver(Ref<PromiseResolver> resolver, LkPromises::ResolverLink link);

  /// Counts and reports an "Action" or a "Promise" that was dropped without being used.
  void reportLimbo(const char* kind, const std::string& what);
  size_t limboCount() const noexcept { return limboCount_; }
  int limboSuspensions = 0;

  // For promises and resolvers that have lost each other. At the next idle step, a promise without
  // its resolver is canceled, and a resolver without its promise is stopped.

  void cancelWhenIdle(LkPromise* promise);
  void stopWhenIdle(Ref<PromiseResolver> resolver);

  Closeable* defaultPool();
  // In debug mode the engine records which actions are in that pool, and where they were added.
  void recordPooled(const LkPromiseAction& action);
  void forgetPooled(const LkPromiseAction& action) noexcept { pooled_.erase(action.sequence_); }
  std::string describeOldestPooled() const;

  void print(std::string_view line) { universe_.process().print(line); }
  bool debug() const noexcept { return debug_; }

 private:
  /// A queue that returns the element that was created first.
  template <class T>
  class OldestFirstQueue {
   public:
    bool empty() const noexcept { return !first_; }
    void push(T& target) {
      Ref<T> added(&target);
      if (first_ && first_->sequence_ < target.sequence_) return queue_.push(std::move(added));
      if (first_) queue_.push(std::move(first_));
      first_ = std::move(added);
    }
    /// Removes and returns the first element; null if the queue is empty.
    Ref<T> pop() {
      Ref<T> next = std::move(first_);
      if (!queue_.empty()) {
        first_ = std::move(const_cast<Ref<T>&>(queue_.top()));
        queue_.pop();
      }
      return next;
    }

   private:
    struct Later {
      bool operator()(const Ref<T>& a, const Ref<T>& b) const noexcept {
        return a->sequence_ > b->sequence_;
      }
    };
    Ref<T> first_;  // kept apart, since there is rarely more than one
    std::priority_queue<Ref<T>, std::vector<Ref<T>>, Later> queue_;
  };

  void deliver(PromiseTarget& target);
  void follow(LkPromise& promise, LkPromise& other);
  static void link(PromiseTarget& target, LkPromise& source);
  void cleanUpAbandoned();

  Universe& universe_;
  const bool debug_;
  uint64_t sequence_ = 0;
  OldestFirstQueue<PromiseTarget> targets_;
  OldestFirstQueue<LkPromiseAction> actions_;
  bool isDraining_ = false;

  size_t limboCount_ = 0;
  std::vector<Weak<LkPromise>> abandoned_;
  std::vector<Ref<PromiseResolver>> unwanted_;
  Ref<Closeable> defaultPool_;
  struct Pooled {
    const LkPromiseAction& action;
    Traceback given;
  };
  std::map<uint64_t, Pooled> pooled_;
};

/// Raises an Error with this message if the condition is false. For programming errors.
inline void require(bool condition, const char* message) {
  if (!condition) [[unlikely]]
    throw Error(message);
}

}  // namespace talvo
