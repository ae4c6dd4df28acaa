#include "reactive/LkLifoLater.h"

#include "reactive/HxIdle_promises.h"

namespace talvo {

namespace {

struct StandardStacks final : ModuleState {
  void letGo() override { later = idle = nullptr; }
  Ref<LkEpochStack> later = make<LkEpochStack>(HxIdle::laterP);
  Ref<LkEpochStack> idle = make<LkEpochStack>(HxIdle::onIdleP);
};

StandardStacks& standardStacks() { return Universe::current().state<StandardStacks>(); }

}  // namespace

Behavior LkEpochStack::getEpochB() {
  if (open_) return open_;
  if (hasBeenOrWillBeClosed()) throw Error("LkEpochStack has been closed");
  const VariableBehavior epoch = LkReactive::variableB(false);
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
  const VariableBehavior newest = std::move(epochs_.back());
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
  for (const VariableBehavior& epoch : std::exchange(epochs_, {})) epoch->close();
  active_->close();
}

Behavior LkLifoLater::epochB(Moment moment) {
  StandardStacks& stacks = standardStacks();
  return (moment == Moment::idle ? stacks.idle : stacks.later)->getEpochB();
}

void LkLifoLater::finishStandardEpochs() {
  standardStacks().later->signalEpochBoundary(false);
  standardStacks().idle->signalEpochBoundary(false);
}

Ref<LkEpochStack> LkLifoLater::makeEpochStack() { return make<LkEpochStack>(); }

}  // namespace talvo
