#include "reactive/PromiseEngine.h"

#include <limits>

#include "reactive/LkPCallLoops.h"

namespace talvo {

using LkPromises::kMinimumPriority;

PromiseEngine::PromiseEngine(Universe& universe)
    : universe_(universe), debug_(universe.process().debug()) {
  universe.addHousekeeping([this] { cleanUpAbandoned(); });
}

void PromiseEngine::releaseObjects() {
  cleanUpAbandoned();
  pooled_.clear();
  defaultPool_ = nullptr;
}

// Resolving and running.

void PromiseEngine::drain() {
  if (std::exchange(isDraining_, true)) return;
  // An error in an error handler ends a call of `pdrain`. Repeat it, so that no callbacks are left
  // waiting.
  while (!targets_.empty() || !actions_.empty()) {
    LkPCallLoops::pdrain([this] { return targets_.pop(); },
                         [this](const Ref<PromiseTarget>& target) { deliver(*target); },
                         [](const std::string& message, const Ref<PromiseTarget>& target) {
                           target->processingFailed(message);
                         });
    LkPCallLoops::pdrain([this] { return actions_.pop(); },
                         [](const Ref<LkPromiseAction>& action) { action->finish(); },
                         [this](const std::string& message, const Ref<LkPromiseAction>& action) {
                           action->dropCallback();
                           print("Error running promise action: " + message);
                         });
  }
  isDraining_ = false;
}

void PromiseEngine::deliver(PromiseTarget& target) {
  if (!target.source_) return;  // an action that has been closed meanwhile
  if (target.priority_ <= kMinimumPriority && target.canStall(target.source_->outcome_)) {
    target.isStalled_ = true;
    if (debug_)
      print("Stalling promise transform: " + static_cast<LkPromise&>(target).describeTransform());
  } else {
    target.processOutcome();
  }
}

void PromiseEngine::setOutcome(LkPromise& promise, Outcome outcome) {
  require(!promise.isResolved_, "We can only set the value once.");
  promise.outcome_ = std::move(outcome);
  promise.isResolved_ = true;
  // From now on the queue keeps the targets alive, and the targets keep the promise alive until
  // they have taken its outcome.
  PromiseTarget* next = std::exchange(promise.firstTarget_, nullptr);
  while (PromiseTarget* target = next) {
    next = std::exchange(target->next_, nullptr);
    target->previous_ = nullptr;
    targets_.push(*target);
  }
  // Destroy the transform last, since the objects it refers to may have kept the targets alive.
  if (promise.role_ != LkPromise::Role::follower) promise.dropTransform();
  promise.keptResolver_ = nullptr;
}

void PromiseEngine::resolve(LkPromise& promise, Resolution&& resolution, const Outcome& source) {
  switch (resolution.kind_) {
    case Resolution::Kind::same:
      return setOutcome(promise, source);
    case Resolution::Kind::outcome:
      return setOutcome(promise, std::move(resolution.outcome_));
    case Resolution::Kind::promise:
      check(promise, resolution);
      return follow(promise, *resolution.promise_);
    case Resolution::Kind::after:
      check(promise, resolution);
      return connect(promise, *resolution.promise_);
  }
}

void PromiseEngine::check(const LkPromise& promise, const Resolution& resolution) {
  if (resolution.kind_ < Resolution::Kind::promise) return;
  require(bool(resolution.promise_), "There is no promise to follow");
  const LkPromise* source = resolution.promise_.get();
  require(source != &promise, "A promise can't wait for itself");
  // If nobody waits for this promise, it can't be among the sources. Don't search them, since there
  // may be many.
  while (promise.firstTarget_ && (source = source->source_.get()))
    require(source != &promise, "A promise can't wait for itself");
}

void PromiseEngine::follow(LkPromise& promise, LkPromise& other) {
  other.isUsed_ = true;
  if (other.isResolved_) return setOutcome(promise, other.outcome_);
  const bool hadTransform =
      std::exchange(promise.role_, LkPromise::Role::follower) != LkPromise::Role::follower;
  // Connect the targets of this promise directly to the other one. Otherwise a long series of
  // promises that follow one another would grow with each step.
  double priority = kMinimumPriority;
  while (PromiseTarget* target = promise.firstTarget_) {
    priority = std::max(priority, target->priority_);
    unlink(*target);
    link(*target, other);
  }
  promise.priority_ = kMinimumPriority;
  link(promise, other);
  // Destroy the transform last, since this may resolve the other promise or close some of the
  // targets.
  if (hadTransform) promise.dropTransform();
  if (priority > other.priority_) setPriority(other, other.highestPriority(priority));
}

void PromiseEngine::cancel(LkPromise& promise) {
  setOutcome(promise, Outcome::canceled());
  drain();
}

Ref<LkPromise> PromiseEngine::resolved(Outcome outcome) {
  auto promise = make<LkPromise>();
  promise->outcome_ = std::move(outcome);
  promise->isResolved_ = true;
  promise->isUsed_ = true;
  return promise;
}

AnyPromise PromiseEngine::promiseOf(const Resolution& resolution) {
  switch (resolution.kind_) {
    case Resolution::Kind::same:
      return resolved(Outcome::data());
    case Resolution::Kind::outcome:
      return resolved(resolution.outcome_);
    case Resolution::Kind::promise:
    case Resolution::Kind::after:
      require(bool(resolution.promise_), "There is no promise to follow");
      return resolution.promise_;
  }
  __builtin_unreachable();
}

// Links.

void PromiseEngine::connect(PromiseTarget& target, LkPromise& source) {
  source.isUsed_ = true;
  if (!source.isResolved_) {
    link(target, source);
    if (target.priority_ > source.priority_) setPriority(source, target.priority_);
    return;
  }
  target.source_ = Ref<LkPromise>(&source);
  try {
    target.processOutcome();
  } catch (...) {
    target.processingFailed(currentErrorMessage());
  }
  drain();
}

void PromiseEngine::link(PromiseTarget& target, LkPromise& source) {
  target.source_ = Ref<LkPromise>(&source);
  target.next_ = source.firstTarget_;
  if (target.next_) target.next_->previous_ = &target;
  source.firstTarget_ = &target;
}

void PromiseEngine::unlink(PromiseTarget& target) noexcept {
  forget(target);
  target.source_ = nullptr;
}

void PromiseEngine::forget(PromiseTarget& target) noexcept {
  if (!target.source_ || target.source_->isResolved_) return;
  if (target.next_) target.next_->previous_ = target.previous_;
  (target.previous_ ? target.previous_->next_ : target.source_->firstTarget_) = target.next_;
  target.previous_ = target.next_ = nullptr;
}

/// Passes the new priority on to the source, its source, and so on, as long as it changes anything
/// there.
void PromiseEngine::setPriority(PromiseTarget& first, double priority) {
  // The first target keeps all sources alive, and no callback runs before the loop ends.
  for (PromiseTarget* target = &first; priority != target->priority_;) {
    const double before = std::exchange(target->priority_, priority);
    if (target->isStalled_) {
      if (priority <= kMinimumPriority) return;
      target->isStalled_ = false;
      targets_.push(*target);
      return drain();
    }
    LkPromise* source = target->source_.get();
    if (!source || source->isResolved_) return target->priorityChanged();
    // No target can have a higher priority than this, so the search below can stop when it finds
    // it.
    const double highest = std::max(priority, source->priority_);
    const bool isHighest = priority > before && !source->lostTarget_;
    priority = isHighest ? highest : source->highestPriority(highest);
    target = source;
  }
}

// Promises and resolvers that nobody needs any more.

void PromiseEngine::recordPooled(const LkPromiseAction& action) {
  pooled_.insert({action.sequence_, {action, HxDebugTraceback::traceback()}});
}

std::string PromiseEngine::describeOldestPooled() const {
  if (pooled_.empty()) return "an action";
  const auto& [action, given] = pooled_.begin()->second;
  return action.describeCallback() + "\n" + given.toText({"PromiseEngine", "LkPromiseAction"});
}

void PromiseEngine::reportLimbo(const char* kind, const std::string& what) {
  if (limboSuspensions > 0) return;
  ++limboCount_;
  print(debug_ ? what + "\n" + kind + " limbo check failed at " +
                     HxDebugTraceback::traceback().toText({"PromiseEngine", "LkPromiseAction"})
               : what);
}

void PromiseEngine::cancelWhenIdle(LkPromise* promise) {
  abandoned_.emplace_back(promise);
  universe_.requestHousekeeping();
}

void PromiseEngine::stopWhenIdle(Ref<PromiseResolver> resolver) {
  unwanted_.push_back(std::move(resolver));
  universe_.requestHousekeeping();
}

void PromiseEngine::cleanUpAbandoned() {
  for (auto& weak : std::exchange(abandoned_, {}))
    if (Ref<LkPromise> promise = weak.lock(); promise && !promise->isResolved_) cancel(*promise);
  for (auto& resolver : std::exchange(unwanted_, {})) {
    if (resolver->closesWithPromise_) {
      resolver->close();
    } else {
      resolver->stop();
    }
  }
}

// Targets and promises.

PromiseTarget::PromiseTarget()
    : engine_(PromiseEngine::current()),
      priority_(kMinimumPriority),
      sequence_(engine_.nextSequence()) {}

void PromiseTarget::unreferenced() noexcept {
  if (source_) {
    if (priority_ > kMinimumPriority) source_->lostTarget_ = true;
    PromiseEngine::forget(*this);
  }
  Closeable::unreferenced();
}

void LkPromise::unreferenced() noexcept {
  if (PromiseResolver* resolver = std::exchange(resolver_, nullptr)) {
    resolver->promise_ = nullptr;
    // The resolver's work is no longer needed. It is told at the next idle step.
    if (resolver->isStarted_) engine_.stopWhenIdle(Ref<PromiseResolver>(resolver));
  }
  if (!isUsed_ && engine_.debug())
    engine_.reportLimbo("Promise", "Promise was made and never used: " + describeTransform());
  PromiseTarget::unreferenced();
}

const Outcome& LkPromise::outcome() const {
  require(isResolved_, "Promise has no value because it hasn't been resolved.");
  return outcome_;
}

void LkPromise::addTarget(PromiseTarget& target) { engine_.connect(target, *this); }

Ref<LkPromiseAction> LkPromise::actionWithoutCallback() {
  return AnyPromise(this)->whenResolvedDo(static_cast<void (*)()>([] {}));
}

bool LkPromise::canStall(const Outcome& outcome) const noexcept {
  return role_ == Role::transform && !outcome.isCanceled();
}

void LkPromise::processOutcome() {
  const Ref<LkPromise> source = std::move(source_);
  const Outcome& outcome = source->outcome_;
  if (role_ == Role::follower || (role_ == Role::transform && outcome.isCanceled()))
    return engine_.setOutcome(*this, outcome);
  if (role_ == Role::observer) {
    try {
      transform(outcome);
    } catch (...) {  // errors in observers are ignored
    }
    return engine_.setOutcome(*this, outcome);
  }
  engine_.resolve(*this, transform(outcome), outcome);
}

void LkPromise::processingFailed(const std::string& message) {
  engine_.print("Error in promise transform: " + message);
  if (isResolved_) {
    engine_.print("We appear to have had an error in the enqueue logic");
  } else {
    engine_.setOutcome(*this, Outcome::error(message));
  }
}

void LkPromise::priorityChanged() {
  if (resolver_) resolver_->recalculate();
}

double LkPromise::highestPriority(double enough) noexcept {
  lostTarget_ = false;
  double highest = kMinimumPriority;
  for (PromiseTarget* target = firstTarget_; target && highest < enough; target = target->next_)
    highest = std::max(highest, target->priority_);
  return highest;
}

}  // namespace talvo
