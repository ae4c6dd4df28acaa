#include "reactive/LkPromiseAction.h"

#include "reactive/PromiseEngine.h"

namespace talvo {

// Ownership. Each function sets the owner first and requests the outcome last. That request may
// start work and run callbacks before it returns: the action may then already have run, and its
// owner may have closed or been destroyed.

Ref<LkPromiseAction> LkPromiseAction::attachTo(Closeable* owner) {
  checkIsFree();
  if (!owner || (state_ == State::waiting && owner->hasBeenOrWillBeClosed()))
    throw Error("addCloseTarget: source for close has already been closed");
  if (state_ == State::done) return self();
  hasOwner_ = true;
  handleHolder_.belongTo(owner);
  keepIn(owner, true);
  return own();
}

Ref<LkPromiseAction> LkPromiseAction::attachTo(Closeable* owner, ActionSlot& slot) {
  checkIsFree();
  if (owner && state_ == State::waiting) owner->addCloseTarget(this);
  keeper_ = owner;
  hasOwner_ = owner;
  // The previous action no longer runs. End it only after this one has requested its outcome.
  // Otherwise work that both need might be stopped in between. Its callback may also own objects
  // that use the slot.
  const Ref<LkPromiseAction> previous = slot.take();
  if (state_ != State::done) {
    slot.action_ = self();
    slot_ = &slot;
  }
  Ref<LkPromiseAction> owned = own();
  if (previous) previous->end();
  return owned;
}

Ref<LkPromiseAction> LkPromiseAction::runUntilDone(Closeable* pool) {
  checkIsFree();
  if (state_ != State::done) {
    keepIn(pool ? pool : engine_.defaultPool(), false);
    if (!pool && engine_.debug()) engine_.recordPooled(*this);
  }
  return own();
}

void LkPromiseAction::checkIsFree() const {
  if (isKept_ || slot_) throw Error("We should not be attaching an object that is already owned.");
}

void LkPromiseAction::keepIn(Closeable* keeper, bool closesThis) {
  keeper_ = keeper;
  isKept_ = true;
  ticket_ = closesThis ? keeper->keepAndClose(self()) : keeper->keep(self());
}

Ref<LkPromiseAction> LkPromiseAction::own() {
  Ref<LkPromiseAction> alive = self();
  isOwned_ = true;
  if (state_ == State::waiting) engine_.setPriority(*this, priorityWhenOwned_);
  return alive;
}

void LkPromiseAction::disown() {
  if (std::exchange(isKept_, false)) {
    if (engine_.debug()) engine_.forgetPooled(*this);
    if (auto keeper = keeper_.lock()) keeper->dropKept(ticket_);
  }
  if (ActionSlot* slot = std::exchange(slot_, nullptr)) slot->action_ = nullptr;
}

Ref<LkPromiseAction> LkPromiseAction::setPriority(double priority) {
  if (!(priority > LkPromises::kMinimumPriority))
    throw Error("Priority must be greater than minimum");
  priorityWhenOwned_ = priority;
  if (isOwned_ && state_ == State::waiting) return own();
  return self();
}

Ref<LkPromiseAction> LkPromiseAction::suppressCloseLogging() {
  suppressesCloseLogging_ = true;
  return self();
}

Ref<LkPromiseAction> ActionSlot::take() {
  Ref<LkPromiseAction> action = std::exchange(action_, nullptr);
  if (!action) return nullptr;
  // Also stops an action whose callback is already in the queue, since it may use the object that
  // contains this slot.
  action->slot_ = nullptr;
  action->state_ = LkPromiseAction::State::done;
  return action;
}

void ActionSlot::clear() {
  if (const Ref<LkPromiseAction> action = take()) action->end();
}

// The way from the promise's outcome to the callback. Meanwhile the action may be closed, and its
// owner may be destroyed.

void LkPromiseAction::processOutcome() {
  if (state_ != State::waiting) return;
  state_ = State::queued;
  engine_.enqueue(*this);
}

void LkPromiseAction::processingFailed(const std::string& message) {
  engine_.print("Error resolving promise action: " + message);
}

void LkPromiseAction::finish() {
  if (state_ != State::queued) return;
  state_ = State::done;
  const Ref<LkPromise> source = std::move(source_);
  const Ref<Closeable> keeper = keeper_.lock();  // the callback may use its owner
  const bool isOrphan = hasOwner_ && !keeper;
  disown();
  close();
  if (!isOrphan) run(source->outcome());
  dropCallback();
}

void LkPromiseAction::end() {
  dropCallback();
  close();
}

void LkPromiseAction::onClose() {
  if (state_ == State::queued) return;  // the callback still runs
  if (state_ == State::waiting) {
    state_ = State::done;
    if (engine_.debug() && !suppressesCloseLogging_ && HxCloseSupport::isProcessingCloseNetwork())
      engine_.print("Closing action " + describeCallback() +
                    " from traceback: " + HxDebugTraceback::traceback().toText());
    dropCallback();
  }
  if (const Ref<LkPromise> source = source_) {
    PromiseEngine::unlink(*this);
    if (!source->isResolved()) engine_.lowerPriority(*source);
  }
  disown();
}

void LkPromiseAction::unreferenced() noexcept {
  if (state_ == State::waiting && !isOwned_)
    engine_.reportLimbo("Action", "Action left in limbo. Closing." + describeCallback());
  PromiseTarget::unreferenced();
}

}  // namespace talvo
