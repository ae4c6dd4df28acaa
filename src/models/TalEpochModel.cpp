/*
 * Lets work wait for one of two host events, each with its own independent epoch. Asking for an
 * epoch raises that event's trigger and hands out a shared behaviour that is false. The event
 * lowers the trigger, turns the behaviour true and closes it, and the next request starts a new
 * epoch.
 */
#include "models/TalEpochModel.h"

namespace talvo {

namespace {

class Epochs {
 public:
  Behavior<bool> currentB() {
    trigger_.set(true);
    if (!waiting_) waiting_.emplace(false);
    return waiting_->relayB();
  }
  void signal() {
    trigger_.set(false);
    // Empties the slot before setting true, so that work which asks again while it is being
    // released gets a new epoch. The trigger was lowered earlier for the same reason: such a
    // request raises it again, and it stays raised.
    if (auto released = std::exchange(waiting_, std::nullopt)) {
      released->set(true);
      (*released)->close();
    }
  }
  const Variable<bool>& trigger() const noexcept { return trigger_; }

 private:
  Variable<bool> trigger_{false};
  std::optional<Variable<bool>> waiting_;
};

struct State final : ModuleState {
  static State& current() { return Universe::current().state<State>(); }
  void releaseObjects() override { primary.reset(), scrollingStopped.reset(); }
  std::optional<Epochs> primary = Epochs();
  std::optional<Epochs> scrollingStopped = Epochs();
};

}  // namespace

Ref<HxModel> TalEpochModel::makeEpochModel() {
  State& state = State::current();
  auto model = make<HxModel>(LkReactive::tableB(
      Table{{"primaryTrigger", state.primary->trigger()->relayB()},
            {"scrollingStoppedTrigger", state.scrollingStopped->trigger()->relayB()}}));
  model->onEvent("signal", "loads the delayed pictures; primaryTrigger tells if there are any",
                 [&state] { state.primary->signal(); });
  model->onEvent("scrollingStopped",
                 "tells that scrolling has stopped, so that delayed pictures load",
                 [&state] { state.scrollingStopped->signal(); });
  return model;
}

Behavior<bool> TalEpochModel::currentEpochB() { return State::current().primary->currentB(); }

Behavior<bool> TalEpochModel::currentScrollingStoppedEpochB() {
  return State::current().scrollingStopped->currentB();
}

}  // namespace talvo
