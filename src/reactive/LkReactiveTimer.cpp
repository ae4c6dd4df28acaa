#include "reactive/LkReactiveTimer.h"

#include <algorithm>

#include "core/HxIdle.h"
#include "core/HxTimer.h"
#include "reactive/ReactiveEngine.h"

namespace talvo {

namespace {

constexpr double kShortestDelay = 0.01;

double checkedDelay(double seconds, const char* operation) {
  if (!(seconds >= 0))
    throw Error("LkReactive." + std::string(operation) + ": delay must be a positive number");
  return std::max(seconds, kShortestDelay);
}

/// Calls a function after a delay, unless this object is canceled or destroyed first.
class Wait {
 public:
  /// `owner` is the object that contains this one. The function isn't called after `owner` has been
  /// destroyed.
  void begin(Delay delay, const char* operation, Object& owner, std::function<void()> then) {
    if (!delay.isLater()) {
      alarm_ = HxTimer::alarmAfter(checkedDelay(delay.seconds(), operation), std::move(then));
      return;
    }
    // A function can't be removed from a batch, so check whether it is still needed when it runs.
    HxIdle::doLater([this, weak = Weak<Object>(&owner), turn = ++turn_, then = std::move(then)] {
      if (auto alive = weak.lock(); alive && turn == turn_) then();
    });
  }
  void cancel() noexcept {
    alarm_.cancel();
    ++turn_;
  }

 private:
  HxTimer::Alarm alarm_;
  unsigned turn_ = 0;
};

class TimerNode final : public Node {
 public:
  std::string_view className() const noexcept override { return "timerE"; }
  void start(double seconds, bool repeats) {
    wait_.begin(seconds, repeats ? "repeatingE" : "timerE", *this, [this, seconds, repeats] {
      Event alive(this);
      if (repeats) start(seconds, true);
      engine_.input(*this, true);
      if (!repeats) close();
    });
  }

 private:
  void onEnd() noexcept override {
    wait_.cancel();
    Node::onEnd();
  }
  void dissolve() noexcept override {
    wait_.cancel();
    Node::dissolve();
  }
  Wait wait_;
};

/// Sends the first value immediately. Of the values that arrive during the quiet period after that,
/// it sends only the last, when the period ends.
class CalmNode final : public Node {
 public:
  CalmNode(Delay delay, bool startsQuiet) : delay_(delay), held_(handleHolder(), {}) {
    if (startsQuiet) beQuiet();
  }
  std::string_view className() const noexcept override { return "calmE"; }

 private:
  void beQuiet() {
    wait_.begin(delay_, "timerE", *this, [this] {
      Event alive(this);
      isQuiet_ = false;
      if (!holds_) return;
      Packed value = held_.get();
      drop();
      beQuiet();
      engine_.input(*this, std::move(value));
      if (hasInputEnded_) engine_.inputEnd(*this);
    });
    isQuiet_ = true;  // not reached if the delay was refused
  }
  void drop() noexcept {
    holds_ = false;
    held_.clear();
  }

  void receive(const Packed& value, Node& from) override {
    if (value.isError()) {
      wait_.cancel();
      isQuiet_ = false;
      drop();
    } else if (isQuiet_) {
      holds_ = true;
      held_.set(value);
      return;
    } else {
      beQuiet();
    }
    Node::receive(value, from);
  }
  void receiveEnd() override {
    hasInputEnded_ = true;
    if (!holds_) return Node::receiveEnd();
    engine_.keepUntilDone(*this);  // the input no longer keeps it alive
  }
  void onEnd() noexcept override {
    wait_.cancel();
    Node::onEnd();
  }
  void dissolve() noexcept override {
    wait_.cancel();
    drop();
    Node::dissolve();
  }

  const Delay delay_;
  KeptValue held_;
  Wait wait_;
  bool isQuiet_ = false;
  bool holds_ = false;
  bool hasInputEnded_ = false;
};

/// The behaviour that all callers of `laterB` share until the next batch.
struct Later final : ModuleState {
  void releaseObjects() override { behavior = nullptr; }
  Behavior<bool> behavior;
};

}  // namespace

Event Node::calmE(Delay delay, bool startsQuiet) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<CalmNode>(delay, startsQuiet), this);
}

AnyBehavior BehaviorNode::calmB(Delay delay, bool startsQuiet) {
  return calmE(delay, startsQuiet)->closingHoldB(packedNow());
}

namespace LkReactiveTimer {

Event timerE(Delay delay) {
  if (delay.isLater()) return laterB();
  auto timer = make<TimerNode>();
  timer->start(delay.seconds(), false);
  return timer;
}

Event repeatingE(double seconds) {
  auto timer = make<TimerNode>();
  timer->start(seconds, true);
  return timer;
}

AnyBehavior timedSeqB(Packed first, Delay delay, Packed next) {
  return timerE(delay)->constantE(std::move(next))->closingHoldB(std::move(first));
}

Behavior<bool> laterB() {
  Behavior<bool>& shared = Universe::current().state<Later>().behavior;
  if (shared) return shared;
  Variable<bool> variable(false);
  shared = variable->noCloseRelayB();
  HxIdle::doLater([variable] {
    Universe::current().state<Later>().behavior = nullptr;
    variable->set(true);
    variable->close();
  });
  return shared;
}

}  // namespace LkReactiveTimer

}  // namespace talvo
