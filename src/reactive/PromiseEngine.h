#pragma once

// The engine behind LkPromises.h: what waits to run on this thread, and in which order. Only the
// files of promises include this.

#include <queue>

#include "core/Universe.h"
#include "reactive/LkPromises.h"

namespace talvo {

class PromiseEngine final : public ModuleState {
 public:
  explicit PromiseEngine(Universe& universe);
  static PromiseEngine& current() { return Universe::current().state<PromiseEngine>(); }
  void letGo() override;

  uint64_t nextSequence() noexcept { return ++sequence_; }

  // Settling and running.

  void settle(LkPromise& promise, Outcome outcome);
  void resolve(LkPromise& promise, Resolution&& resolution, const Outcome& source);
  void cancel(LkPromise& promise);
  /// Raises an Error for a resolution to which the promise can't be resolved.
  static void check(const LkPromise& promise, const Resolution& resolution);
  /// Runs what waits, unless that is going on already.
  void drain();
  /// The action's callback waits for its turn.
  void handOver(LkPromiseAction& action) { actions_.push(action); }

  /// The promise that a resolution follows, or one that has resolved as it says (with no data for
  /// nothing).
  static AnyPromise promiseOf(const Resolution& resolution);
  static Ref<LkPromise> resolved(Outcome outcome);

  // Links.

  /// Takes the outcome at once, or when it comes.
  void connect(PromiseTarget& target, LkPromise& source);
  static void unlink(PromiseTarget& target) noexcept;
  /// The source no longer knows the target, which still holds it.
  static void forget(PromiseTarget& target) noexcept;
  void setPriority(PromiseTarget& target, double priority);
  /// One that wanted the promise no longer does.
  void lowerPriority(LkPromise& promise) {
    setPriority(promise, promise.highestPriority(promise.priority_));
  }

  static Ref<LkPromise> forResolver(Ref<PromiseResolver> resolver, LkPromises::ResolverLink link);

  /// An "Action" or a "Promise" was made, and dropped before anybody used it.
  void reportLimbo(const char* kind, const std::string& what);
  size_t limboCount() const noexcept { return limboCount_; }
  bool isLimboSuspended = false;

  // Left behind: a promise whose resolver has gone is canceled, a resolver whose promise has gone
  // is stopped; both at the next idle step.

  void cancelWhenIdle(LkPromise* promise);
  void stopWhenIdle(Ref<PromiseResolver> resolver);

  Closeable* defaultPool();
  void print(std::string_view line) { universe_.process().print(line); }
  bool debug() const noexcept { return debug_; }

 private:
  /// What waits for its turn: whatever was made first comes first.
  template <class T>
  class Waiting {
   public:
    bool empty() const noexcept { return !first_; }
    void push(T& target) {
      Ref<T> added(&target);
      if (first_ && first_->sequence_ < target.sequence_) return queue_.push(std::move(added));
      if (first_) queue_.push(std::move(first_));
      first_ = std::move(added);
    }
    /// Null if nothing waits.
    Ref<T> take() {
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
    Ref<T> first_;  // seldom more than one waits
    std::priority_queue<Ref<T>, std::vector<Ref<T>>, Later> queue_;
  };

  void deliver(PromiseTarget& target);
  void follow(LkPromise& promise, LkPromise& other);
  static void link(PromiseTarget& target, LkPromise& source);
  void seeToWhatWasLeftBehind();

  Universe& universe_;
  const bool debug_;
  uint64_t sequence_ = 0;
  Waiting<PromiseTarget> targets_;
  Waiting<LkPromiseAction> actions_;
  bool isDraining_ = false;

  size_t limboCount_ = 0;
  std::vector<Weak<LkPromise>> abandoned_;
  std::vector<Ref<PromiseResolver>> unwanted_;
  Ref<Closeable> defaultPool_;
};

/// For programming errors.
inline void require(bool condition, const char* message) {
  if (!condition) [[unlikely]]
    throw Error(message);
}

}  // namespace talvo
