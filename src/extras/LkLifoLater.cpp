#include "extras/LkLifoLater.h"

#include "reactive/HxIdle_promises.h"

namespace talvo {

namespace {

/// The thread's standard stacks. Each is created when it is needed, even while the thread is
/// ending.
struct StandardStacks final : ModuleState {
  static LkEpochStack& at(LkLifoLater::Moment moment) {
    auto& stacks = Universe::current().state<StandardStacks>();
    bool isIdle = moment == LkLifoLater::Moment::idle;
    Ref<LkEpochStack>& stack = isIdle ? stacks.idle : stacks.later;
    if (!stack) stack = make<LkEpochStack>(isIdle ? HxIdle::onIdleP : HxIdle::laterP);
    return *stack;
  }
  void releaseObjects() override { later = idle = nullptr; }

  Ref<LkEpochStack> later;
  Ref<LkEpochStack> idle;
};

}  // namespace

Behavior<bool> LkEpochStack::getEpochB() {
  if (open_) return open_;
  if (hasBeenOrWillBeClosed()) throw Error("LkEpochStack has been closed");
  const Variable<bool> epoch(false);
  epochs_.push_back(epoch);
  queueProcessing();
  open_ = epoch->noCloseRelayB();
  if (nextMoment_) {
    HxIdle::asapP()
        ->whenResolvedDo([stack = Weak<LkEpochStack>(this)](const Outcome&) {
          if (stack) stack.get()->signalEpochBoundary(false);
        })
        ->runUntilDone();
  }
  return open_;
}

void LkEpochStack::queueProcessing() {
  active_->set(true);
  if (!nextMoment_ || std::exchange(isQueued_, true)) return;
  nextMoment_()
      ->whenResolvedDo([stack = Weak<LkEpochStack>(this)](const Outcome&) {
        if (Ref<LkEpochStack> running = stack.lock()) running->endNewest();
      })
      ->runUntilDone();
}

void LkEpochStack::signalEpochBoundary(bool endOne) {
  open_ = nullptr;
  if (endOne) endNewest();
}

void LkEpochStack::endNewest() {
  isQueued_ = false;
  open_ = nullptr;
  if (epochs_.empty()) return;
  const Variable<bool> newest = std::move(epochs_.back());
  epochs_.pop_back();
  if (epochs_.empty()) {
    active_->set(false);
  } else {
    queueProcessing();
  }
  newest->set(true);
  newest->close();
}

void LkEpochStack::onClose() {
  open_ = nullptr;
  for (const Variable<bool>& epoch : std::exchange(epochs_, {})) epoch->close();
  active_->close();
}

Behavior<bool> LkLifoLater::epochB(Moment moment) { return StandardStacks::at(moment).getEpochB(); }

void LkLifoLater::finishStandardEpochs() {
  for (Moment moment : {Moment::later, Moment::idle})
    StandardStacks::at(moment).signalEpochBoundary(false);
}

Ref<LkEpochStack> LkLifoLater::makeEpochStack() { return make<LkEpochStack>(); }

}  // namespace talvo
