#pragma once

// The engine behind LkPromises.h: what waits to run on this thread, and in which order. Only the
// LkPromises*.cpp files include this.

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

  /// The target's source has resolved: its turn comes in the order of making.
  void enqueue(PromiseTarget& target) {
    targets_.push({target.sequence_, Ref<PromiseTarget>(&target)});
  }
  void enqueue(LkPromiseAction& action, const Outcome& outcome) {
    actions_.push({action.sequence_, Ref<LkPromiseAction>(&action), outcome});
  }
  /// Runs what waits, unless that is going on already.
  void drain();

  static AnyPromise resolved(Outcome outcome);
  void settle(LkPromise& promise, const Outcome& outcome);
  void resolve(LkPromise& promise, const Resolution& resolution, const Outcome& source);
  void follow(LkPromise& promise, const AnyPromise& other);
  void cancel(LkPromise& promise);

  static void markUsed(LkPromise& promise) noexcept { promise.isUsed_ = true; }
  /// The promise that a resolution follows, or one that has resolved as it says (with no data for
  /// nothing).
  static AnyPromise promiseOf(const Resolution& resolution);
  static AnyPromise forResolver(const Ref<PromiseResolver>& resolver,
                                LkPromises::ResolverLink link);

  // Links.

  /// Takes the outcome at once, or when it comes.
  void connect(PromiseTarget& target, const AnyPromise& source);
  void link(PromiseTarget& target, const AnyPromise& source);
  void unlink(PromiseTarget& target);
  /// The source no longer knows the target, which still holds it.
  static void forget(PromiseTarget& target) noexcept;
  void setPriority(PromiseTarget& target, double priority);

  /// Something was made, and dropped before anybody used it.
  void reportLimbo(const std::string& what);
  size_t limboCount() const noexcept { return limboCount_; }

  // Left behind: a promise whose resolver has gone is canceled, a resolver whose promise has gone
  // is stopped; both at the next idle step.

  void cancelWhenIdle(LkPromise* promise);
  void stopWhenIdle(Ref<PromiseResolver> resolver);

  Closeable* defaultPool();
  void print(std::string_view line) { universe_.process().print(line); }
  bool debug() const noexcept { return debug_; }

 private:
  struct WaitingTarget {
    uint64_t sequence = 0;
    Ref<PromiseTarget> target;
    explicit operator bool() const noexcept { return bool(target); }
  };
  struct WaitingAction {
    uint64_t sequence = 0;
    Ref<LkPromiseAction> action;
    Outcome outcome = Outcome::canceled();
    explicit operator bool() const noexcept { return bool(action); }
  };
  struct Later {
    template <class T>
    bool operator()(const T& a, const T& b) const noexcept {
      return a.sequence > b.sequence;
    }
  };
  template <class T>
  class Waiting : public std::priority_queue<T, std::vector<T>, Later> {
   public:
    T take() {
      if (this->empty()) return T{};
      std::pop_heap(this->c.begin(), this->c.end(), this->comp);
      T next = std::move(this->c.back());
      this->c.pop_back();
      return next;
    }
  };
  void seeToWhatWasLeftBehind();

  Universe& universe_;
  const bool debug_;
  uint64_t sequence_ = 0;
  Waiting<WaitingTarget> targets_;
  Waiting<WaitingAction> actions_;
  bool isDraining_ = false;

  size_t limboCount_ = 0;
  std::vector<Weak<LkPromise>> abandoned_;
  std::vector<Ref<PromiseResolver>> unwanted_;
  Ref<Closeable> defaultPool_;
};

}  // namespace talvo
