#pragma once

// An action is a callback that runs once, with the outcome of a promise. It is created by
// `whenResolvedDo` (see LkPromises.h).
//
// An action only requests the outcome after it has been given an owner: an object, a slot or a
// pool.
//
//   title->whenResolvedDo([this](const Outcome& outcome) { show(outcome); })->attachTo(this);
//
// If an action without an owner is dropped, its callback never runs. If the promise has already
// resolved, the callback runs immediately, and no owner is needed.

#include "reactive/HandleHolder.h"
#include "reactive/LkPromise.h"

namespace talvo {

class LkPromiseAction;

/// Owns one action at a time. Giving it another action closes the previous one. An action leaves
/// its slot just before its callback runs.
class ActionSlot {
 public:
  ActionSlot() = default;
  ~ActionSlot() { clear(); }
  ActionSlot(const ActionSlot&) = delete;
  ActionSlot& operator=(const ActionSlot&) = delete;
  LkPromiseAction* get() const noexcept { return action_.get(); }
  /// Closes the action, so that its callback no longer runs.
  void clear();

 private:
  friend class LkPromiseAction;
  Ref<LkPromiseAction> take();
  Ref<LkPromiseAction> action_;
};

class LkPromiseAction : public PromiseTarget {
 public:
  std::string_view className() const noexcept override { return "LkPromiseAction"; }

  // An action is kept by one owner, slot or pool. `attachTo` and `runUntilDone` raise an Error if
  // it already has one. So does `attachTo` if `owner` has closed before the promise has resolved.

  /// Makes `owner` keep this action until it has run. If `owner` closes before the promise
  /// resolves, the callback doesn't run.
  Ref<LkPromiseAction> attachTo(Closeable* owner);
  /// Makes the slot keep this action. If an owner is given, and closes before the promise resolves,
  /// the callback doesn't run.
  Ref<LkPromiseAction> attachTo(Closeable* owner, ActionSlot& slot);
  Ref<LkPromiseAction> attachTo(ActionSlot& slot) { return attachTo(nullptr, slot); }
  /// Makes a pool keep this action until it has run. Without `pool`, the thread's own pool is used.
  Ref<LkPromiseAction> runUntilDone(Closeable* pool = nullptr);

  /// Sets how urgently the outcome is needed. The default is 1; higher means more urgent. The
  /// priority only has an effect while the action has an owner.
  Ref<LkPromiseAction> setPriority(double priority);
  /// In debug mode the console reports actions that are closed before they have run. This turns off
  /// the message for this action.
  Ref<LkPromiseAction> suppressCloseLogging();
  bool isWaiting() const noexcept { return state_ == State::waiting; }

 protected:
  /// Holds the node handles that the callback has captured.
  HandleHolder handleHolder_;
  void onClose() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class ActionSlot;
  enum class State : uint8_t {
    waiting,
    queued,  // the promise has resolved, and the callback is in the queue
    done,
  };

  virtual void run(const Outcome& outcome) = 0;
  virtual void dropCallback() = 0;
  virtual std::string describeCallback() const = 0;

  void processOutcome() override;
  void processingFailed(const std::string& message) override;
  void finish();
  /// Drops the callback and closes the action. For an action that has been removed from its slot.
  void end();
  Ref<LkPromiseAction> self() { return Ref<LkPromiseAction>(this); }
  void checkIsFree() const;
  void keepIn(Closeable* keeper, bool closesThis);
  /// Marks the action as owned, which requests the outcome.
  Ref<LkPromiseAction> own();
  void disown();

  double priorityWhenOwned_ = 1;
  Weak<Closeable> keeper_;
  uint32_t ticket_ = 0;  // identifies this action at the keeper while isKept_ is true
  ActionSlot* slot_ = nullptr;
  State state_ = State::waiting;
  bool isOwned_ = false;
  bool hasOwner_ = false;  // the keeper is an owner and not just a pool
  bool isKept_ = false;
  bool suppressesCloseLogging_ = false;
};

namespace detail {

template <class F>
class CallbackAction final : public LkPromiseAction {
 public:
  explicit CallbackAction(F callback) { callback_.emplace(handleHolder_, std::move(callback)); }

 private:
  void run(const Outcome& outcome) override {
    // A callback that needs values isn't called for a cancel, which has none.
    if constexpr (!TakesOutcome<F>)
      if (outcome.isCanceled() && !fits<F>(Args())) return;
    resolveBy(callback_->callable, outcome, Reads::statusAndValues, "whenResolvedDo");
  }
  void dropCallback() override { callback_.reset(); }
  std::string describeCallback() const override {
    return HxDebugTraceback::describeFunction(typeid(F));
  }
  std::optional<HeldCallable<F>> callback_;
};

}  // namespace detail

}  // namespace talvo
