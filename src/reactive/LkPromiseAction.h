#pragma once

// The consuming end of a promise: a callback that runs once with its outcome. `whenResolvedDo`
// makes it (LkPromises.h).
//
// An action wants nothing until something owns it: an object, a slot, or a pool.
//
//   title->whenResolvedDo([this](const Outcome& outcome) { show(outcome); })->attachTo(this);
//
// One that nobody owns never runs once its last reference has gone. On a promise that has resolved
// it runs at once, and there is nothing left to own.

#include "reactive/Holder.h"
#include "reactive/LkPromise.h"

namespace talvo {

class LkPromiseAction;

/// Where an action is kept: it holds one at a time. A new action closes the one before; an action
/// that has run leaves its slot.
class ActionSlot {
 public:
  ActionSlot() = default;
  ~ActionSlot() { clear(); }
  ActionSlot(const ActionSlot&) = delete;
  ActionSlot& operator=(const ActionSlot&) = delete;
  LkPromiseAction* get() const noexcept { return action_.get(); }
  /// Closes the action; it isn't called any more.
  void clear();

 private:
  friend class LkPromiseAction;
  Ref<LkPromiseAction> take();
  Ref<LkPromiseAction> action_;
};

class LkPromiseAction : public PromiseTarget {
 public:
  std::string_view className() const noexcept override { return "LkPromiseAction"; }

  /// The owner keeps the action until it has run, and closes it when it closes itself.
  Ref<LkPromiseAction> attachTo(Closeable* owner);
  /// The slot keeps it; an owner, if given, closes it.
  Ref<LkPromiseAction> attachTo(Closeable* owner, ActionSlot& slot);
  Ref<LkPromiseAction> attachTo(ActionSlot& slot) { return attachTo(nullptr, slot); }
  /// The pool (the thread's own by default) keeps the action until it has run.
  Ref<LkPromiseAction> runUntilDone(Closeable* pool = nullptr);

  /// How much the outcome is wanted: higher comes first; 1 is usual. Takes effect once owned.
  Ref<LkPromiseAction> setPriority(double priority);
  Ref<LkPromiseAction> suppressCloseLogging();
  bool isWaiting() const noexcept { return state_ == State::waiting; }

 protected:
  /// For the nodes that the callback refers to.
  Holder holder_;
  void onClose() override;
  void unreferenced() noexcept override;

 private:
  friend class PromiseEngine;
  friend class ActionSlot;
  enum class State : uint8_t {
    waiting,
    handedOver,  // the outcome is there, and the callback waits for its turn
    done,
  };

  virtual void run(const Outcome& outcome) = 0;
  virtual void dropCallback() = 0;
  virtual std::string describeCallback() const = 0;

  void arrive() override;
  void failToArrive(const std::string& message) override;
  void finish();
  /// For one that has left its slot, and isn't called any more.
  void end();
  Ref<LkPromiseAction> self() { return Ref<LkPromiseAction>(this); }
  void checkIsFree() const;
  void keepIn(Closeable* keeper, bool closesThis);
  /// From now on the outcome is wanted.
  Ref<LkPromiseAction> own();
  void disown();

  double priorityWhenOwned_ = 1;
  Weak<Closeable> keeper_;
  uint32_t ticket_ = 0;  // with the keeper, while isKept_
  ActionSlot* slot_ = nullptr;
  State state_ = State::waiting;
  bool isOwned_ = false;
  bool hasOwner_ = false;  // the keeper, and not just a pool
  bool isKept_ = false;
  bool suppressesCloseLogging_ = false;
};

namespace detail {

template <class F>
class CallbackAction final : public LkPromiseAction {
 public:
  explicit CallbackAction(F callback) { callback_.emplace(holder_, std::move(callback)); }

 private:
  void run(const Outcome& outcome) override {
    // One that wants values isn't called for a cancel, which has none.
    if constexpr (!TakesOutcome<F>)
      if (outcome.isCanceled() && !fits<F>(Args())) return;
    resolveBy(callback_->callable, outcome, Reads::statusAndValues, "whenResolvedDo");
  }
  void dropCallback() override { callback_.reset(); }
  std::string describeCallback() const override {
    return HxDebugTraceback::describeFunction(typeid(F));
  }
  std::optional<Held<F>> callback_;
};

}  // namespace detail

}  // namespace talvo
