#include "reactive/LkPromises.h"

#include <cxxabi.h>

#include <cmath>

#include "reactive/LkPCallLoops.h"
#include "reactive/PromiseEngine.h"

namespace talvo {

using LkPromises::kMinimumPriority;

namespace {

void require(bool condition, const char* message) {
  if (!condition) throw Error(message);
}

class RunUntilDonePool final : public Closeable {
 public:
  std::string_view className() const noexcept override { return "LkPromisesRunUntilDonePool"; }
};

}  // namespace

std::string detail::describeCallable(const std::type_info& type) {
  int status = 0;
  std::unique_ptr<char, void (*)(void*)> name(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), std::free);
  return status == 0 ? name.get() : type.name();
}

// The engine.

PromiseEngine::PromiseEngine(Universe& universe)
    : universe_(universe), debug_(universe.process().debug()) {
  universe.addHousekeeping([this] { seeToWhatWasLeftBehind(); });
}

void PromiseEngine::letGo() {
  seeToWhatWasLeftBehind();
  defaultPool_ = nullptr;
}

void PromiseEngine::drain() {
  if (isDraining_) return;
  isDraining_ = true;
  // An error handler that fails ends its pass; the rest isn't left to somebody else's drain.
  while (!targets_.empty() || !actions_.empty()) {
    LkPCallLoops::pdrain([this] { return targets_.take(); },
                         [this](const WaitingTarget& waiting) {
                           PromiseTarget& target = *waiting.target;
                           if (!std::exchange(target.hasArrived_, false)) return;
                           target.arrive(*this, std::exchange(target.arrived_, Outcome::canceled()),
                                         true);
                         },
                         [this](const std::string& message, const WaitingTarget& waiting) {
                           waiting.target->failToArrive(*this, message);
                         });
    LkPCallLoops::pdrain(
        [this] { return actions_.take(); },
        [](const WaitingAction& waiting) { waiting.action->finish(waiting.outcome); },
        [this](const std::string& message, const WaitingAction& waiting) {
          waiting.action->dropCallback();
          print("Error running promise action: " + message);
        });
  }
  isDraining_ = false;
}

void PromiseEngine::settle(LkPromise& promise, const Outcome& outcome) {
  require(!promise.isResolved_, "We can only set the value once.");
  promise.dropTransform();
  promise.role_ = LkPromise::Role::plain;
  promise.outcome_ = outcome;
  promise.isResolved_ = true;
  promise.keptResolver_ = nullptr;
  AnyPromise alive(&promise);  // its targets let go of it
  while (PromiseTarget* target = promise.firstTarget_) {
    unlink(*target);
    target->arrived_ = outcome;
    target->hasArrived_ = true;
    enqueue(*target);
  }
}

void PromiseEngine::resolve(LkPromise& promise, const Resolution& resolution,
                            const Outcome& source) {
  switch (resolution.kind_) {
    case Resolution::Kind::same:
      return settle(promise, source);
    case Resolution::Kind::outcome:
      return settle(promise, resolution.outcome_);
    case Resolution::Kind::promise:
      return follow(promise, resolution.promise_);
  }
}

void PromiseEngine::follow(LkPromise& promise, const AnyPromise& other) {
  require(!promise.isResolved_, "Promise is already resolved");
  require(bool(other) && other.get() != &promise, "A promise can't follow itself or none");
  other->isUsed_ = true;
  unlink(promise);
  if (other->isResolved_) {
    settle(promise, other->outcome_);
    return;
  }
  // Those that waited for this promise wait for the other one directly, so that a run of promises
  // that each follow the next doesn't grow.
  while (PromiseTarget* target = promise.firstTarget_) {
    unlink(*target);
    link(*target, other);
  }
  promise.priority_ = kMinimumPriority;
  link(promise, other);
  other->recalculatePriority();
}

void PromiseEngine::cancel(LkPromise& promise) {
  require(!promise.isResolved_, "Promise is already resolved");
  Promise source = promise.source_;
  unlink(promise);
  if (source) source->recalculatePriority();
  settle(promise, Outcome::canceled());
  drain();
}

void PromiseEngine::connect(PromiseTarget& target, const AnyPromise& source) {
  if (!source->isResolved_) {
    link(target, source);
    if (target.priority_ > source->priority_) source->recalculatePriority();
    return;
  }
  try {
    target.arrive(*this, source->outcome_, false);
  } catch (...) {
    target.failToArrive(*this, currentErrorMessage());
  }
  drain();
}

void PromiseEngine::link(PromiseTarget& target, const AnyPromise& source) {
  require(!source->isResolved_, "Source should not be resolved");
  require(!target.source_, "Element should not already have a source");
  target.source_ = source;
  target.next_ = source->firstTarget_;
  if (target.next_) target.next_->previous_ = &target;
  source->firstTarget_ = &target;
}

void PromiseEngine::unlink(PromiseTarget& target) {
  forget(target);
  target.source_ = nullptr;
}

void PromiseEngine::forget(PromiseTarget& target) noexcept {
  if (!target.source_) return;
  if (target.next_) target.next_->previous_ = target.previous_;
  (target.previous_ ? target.previous_->next_ : target.source_->firstTarget_) = target.next_;
  target.previous_ = target.next_ = nullptr;
}

/// The change travels on to the sources, in a loop, as far as it makes a difference there.
void PromiseEngine::setPriority(PromiseTarget& first, double priority) {
  for (Ref<PromiseTarget> target(&first); priority != target->priority_;) {
    double before = std::exchange(target->priority_, priority);
    if (target->hasArrived_ && before <= kMinimumPriority && priority > kMinimumPriority) {
      enqueue(*target);  // it had stalled
      drain();
    }
    AnyPromise source = target->source_;
    if (!source) return target->priorityChanged();
    if (priority < before || source->lostTarget_) {
      // Nobody but this target can want it more than it was wanted.
      priority = std::max(priority, source->highestPriority(source->priority_));
    } else if (priority <= source->priority_) {
      return;
    }
    target = std::move(source);
  }
}

void PromiseEngine::reportLimbo(const std::string& what) {
  ++limboCount_;
  print(what);
}

void PromiseEngine::cancelWhenIdle(LkPromise* promise) {
  abandoned_.emplace_back(promise);
  universe_.requestHousekeeping();
}

void PromiseEngine::stopWhenIdle(Ref<PromiseResolver> resolver) {
  unwanted_.push_back(std::move(resolver));
  universe_.requestHousekeeping();
}

void PromiseEngine::seeToWhatWasLeftBehind() {
  for (auto& weak : std::exchange(abandoned_, {}))
    if (AnyPromise promise = weak.lock(); promise && !promise->isResolved_) cancel(*promise);
  for (auto& resolver : std::exchange(unwanted_, {})) {
    if (resolver->closesWithPromise_) {
      resolver->close();
    } else {
      resolver->stop();
    }
  }
}

Closeable* PromiseEngine::defaultPool() {
  if (!defaultPool_) defaultPool_ = make<RunUntilDonePool>();
  return defaultPool_.get();
}

// Targets and promises.

PromiseTarget::PromiseTarget()
    : priority_(kMinimumPriority), sequence_(PromiseEngine::current().nextSequence()) {}

void PromiseTarget::unreferenced() noexcept {
  if (source_ && priority_ > kMinimumPriority) source_->lostTarget_ = true;
  PromiseEngine::forget(*this);
  Closeable::unreferenced();
}

LkPromise::LkPromise(Role role) : role_(role) {}

void LkPromise::unreferenced() noexcept {
  if (PromiseResolver* resolver = std::exchange(resolver_, nullptr)) {
    resolver->promise_ = nullptr;
    // The demand goes with the promise; whoever works for it hears of that soon.
    if (resolver->isStarted_) PromiseEngine::current().stopWhenIdle(Ref<PromiseResolver>(resolver));
  }
  if (PromiseEngine& engine = PromiseEngine::current(); !isUsed_ && engine.debug())
    engine.reportLimbo("Promise was made and never used: " + describeTransform());
  PromiseTarget::unreferenced();
}

AnyPromise LkPromise::derived(AnyPromise promise) {
  PromiseEngine& engine = PromiseEngine::current();
  isUsed_ = true;
  engine.connect(*promise, AnyPromise(this));
  return promise;
}

void LkPromise::arrive(PromiseEngine& engine, const Outcome& outcome, bool fromQueue) {
  require(!isResolved_, "We should not have resolved yet");
  if (role_ == Role::plain || (outcome.isCanceled() && role_ == Role::transform)) {
    engine.settle(*this, outcome);
    return;
  }
  if (role_ == Role::observer) {
    try {
      transform(outcome);
    } catch (...) {  // observers can't fail
    }
    engine.settle(*this, outcome);
    return;
  }
  if (fromQueue && priority_ <= kMinimumPriority) {
    arrived_ = outcome;  // nobody wants it: wait until somebody does
    hasArrived_ = true;
    return;
  }
  role_ = Role::plain;
  Resolution resolution = transform(outcome);
  dropTransform();
  engine.resolve(*this, resolution, outcome);
}

void LkPromise::failToArrive(PromiseEngine& engine, const std::string& message) {
  engine.print("Error in promise transform: " + message);
  if (isResolved_) {
    engine.print("We appear to have had an error in the enqueue logic");
  } else {
    engine.settle(*this, Outcome::error(message));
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

void LkPromise::recalculatePriority() {
  PromiseEngine::current().setPriority(*this,
                                       highestPriority(std::numeric_limits<double>::infinity()));
}

const Outcome& LkPromise::outcome() const {
  require(isResolved_, "Promise has no value because it hasn't been resolved.");
  return outcome_;
}

AnyPromise LkPromise::mapP(AnyPromise promise) {
  promise->isUsed_ = true;
  return derive(Role::transform,
                [promise = std::move(promise)](const Outcome&) { return Resolution(promise); });
}

AnyPromise LkPromise::mapDataP(AnyPromise promise) {
  promise->isUsed_ = true;
  return derive(Role::transform, [promise = std::move(promise)](const Outcome& outcome) {
    return outcome.isData() ? Resolution(promise) : Resolution();
  });
}

AnyPromise LkPromise::debugP(std::string name) {
  return observeP([name = std::move(name)](const Outcome& outcome) {
    PromiseEngine::current().print(outcome.isCanceled()
                                       ? "Canceled promise: " + name
                                       : "Resolved promise: " + name + " " + outcome.toText());
  });
}

AnyPromise LkPromise::waitForP(AnyPromise promise) {
  return mapP(std::move(promise))->mapP(AnyPromise(this));
}

AnyPromise LkPromise::releaseAfter(AnyPromise processed,
                                   std::function<Resolution(const Outcome&)> release) {
  // Releasing starts as soon as the process has an outcome, whoever still wants the result.
  auto released = std::make_shared<AnyPromise>();
  Promise observed = processed->observeP(
      [resource = AnyPromise(this), release = std::move(release), released](const Outcome&) {
        *released = resource->mapP([release](const Outcome& outcome) {
          return outcome.isData() ? release(outcome) : Resolution();
        });
        (*released)->runUntilDone();
      });
  observed->whenResolvedDo([] {})->setPriority(LkPromises::kVeryLowPriority)->runUntilDone();
  return observed->waitForP([released](const Outcome&) { return *released; });
}

void LkPromise::runUntilDone(Closeable* pool) {
  whenResolvedDo([] {})->runUntilDone(pool);
}

AnyPromise LkPromise::runUntilDoneP(Closeable* pool) {
  runUntilDone(pool);
  return AnyPromise(this);
}

Ref<LkPromiseAction> LkPromise::runAttachedTo(Closeable* owner) {
  return whenResolvedDo([] {})->attachTo(owner);
}

Handlers&& Handlers::on(std::string_view status, AnyPromise promise) && {
  byStatus_.emplace_back(status,
                         [promise = std::move(promise)](const Outcome&) { return promise; });
  return std::move(*this);
}

Resolution Handlers::operator()(const Outcome& outcome) const {
  std::string_view status = outcome.isCanceled() ? "canceled" : outcome.status();
  for (auto& [handled, callback] : byStatus_)
    if (handled == status) return callback(outcome);
  return {};
}

// Actions.

Ref<LkPromiseAction> LkPromise::consumedBy(Ref<LkPromiseAction> action) {
  isUsed_ = true;
  PromiseEngine::current().connect(*action, AnyPromise(this));
  return action;
}

void LkPromiseAction::arrive(PromiseEngine& engine, const Outcome& outcome, bool) {
  if (state_ != State::waiting) return;
  state_ = State::handedOver;
  engine.enqueue(*this, outcome);
}

void LkPromiseAction::failToArrive(PromiseEngine& engine, const std::string& message) {
  engine.print("Error resolving promise action: " + message);
}

void LkPromiseAction::finish(const Outcome& outcome) {
  if (state_ != State::handedOver) return;
  // Its owner may have gone since the outcome came, and the callback may use the owner.
  bool isOrphan = isKept_ && !keeper_;
  state_ = State::done;
  disown();  // also if it was closed meanwhile
  close();
  if (!isOrphan) run(outcome);
  dropCallback();
}

void LkPromiseAction::onClose() {
  if (state_ == State::handedOver) return;  // it still runs
  if (state_ == State::waiting) {
    state_ = State::done;
    PromiseEngine& engine = PromiseEngine::current();
    if (engine.debug() && !suppressesCloseLogging_ && HxCloseSupport::isProcessingCloseNetwork())
      engine.print("Closing action " + describeCallback());
    dropCallback();
    if (AnyPromise source = source_) {
      engine.unlink(*this);
      engine.setPriority(*source, source->highestPriority(source->priority_));
    }
  }
  disown();
}

void LkPromiseAction::unreferenced() noexcept {
  if (state_ == State::waiting && !isOwned_)
    PromiseEngine::current().reportLimbo("Action left in limbo. Closing." + describeCallback());
  PromiseTarget::unreferenced();
}

void LkPromiseAction::takeOwnership() {
  if (isKept_ || slot_) throw Error("We should not be attaching an object that is already owned.");
  isOwned_ = true;
  if (state_ != State::waiting) return;
  if (priority_ == kMinimumPriority)
    PromiseEngine::current().setPriority(*this, priorityWhenOwned_);
}

void LkPromiseAction::keepIn(Closeable* keeper, bool closesThis) {
  keeper_ = keeper;
  isKept_ = true;
  ticket_ = closesThis ? keeper->keepAndClose(self()) : keeper->keep(self());
}

void LkPromiseAction::disown() {
  Ref<LkPromiseAction> alive = self();
  if (std::exchange(isKept_, false))
    if (auto keeper = keeper_.lock()) keeper->dropKept(ticket_);
  if (ActionSlot* slot = std::exchange(slot_, nullptr)) slot->action_ = nullptr;
}

Ref<LkPromiseAction> LkPromiseAction::attachTo(Closeable* owner) {
  if (owner && state_ == State::done) return self();
  if (HxCloseSupport::hasBeenOrWillBeClosed(owner))
    throw Error("addCloseTarget: source for close has already been closed");
  takeOwnership();
  if (state_ == State::waiting && owner->hasBeenOrWillBeClosed()) {  // by what started just now
    close();
    return self();
  }
  holder_.setKeeper(owner);
  if (state_ != State::done) keepIn(owner, true);
  return self();
}

Ref<LkPromiseAction> LkPromiseAction::attachTo(Closeable* owner, ActionSlot& slot) {
  if (state_ != State::done && owner && owner->hasBeenOrWillBeClosed())
    throw Error("addCloseTarget: source for close has already been closed");
  takeOwnership();
  slot.clear();
  if (state_ == State::waiting && owner && owner->hasBeenOrWillBeClosed()) close();
  if (state_ == State::done) return self();
  slot.action_ = self();
  slot_ = &slot;
  if (owner) owner->addCloseTarget(this);
  return self();
}

Ref<LkPromiseAction> LkPromiseAction::runUntilDone(Closeable* pool) {
  takeOwnership();
  if (state_ != State::done) keepIn(pool ? pool : PromiseEngine::current().defaultPool(), false);
  return self();
}

Ref<LkPromiseAction> LkPromiseAction::setPriority(double priority) {
  if (!(priority > kMinimumPriority)) throw Error("Priority must be greater than minimum");
  if (isOwned_ && state_ == State::waiting) {
    PromiseEngine::current().setPriority(*this, priority);
  } else {
    priorityWhenOwned_ = priority;
  }
  return self();
}

Ref<LkPromiseAction> LkPromiseAction::suppressCloseLogging() {
  suppressesCloseLogging_ = true;
  return self();
}

ActionSlot::~ActionSlot() { clear(); }

void ActionSlot::clear() {
  Ref<LkPromiseAction> action = std::exchange(action_, nullptr);
  if (!action) return;
  action->slot_ = nullptr;
  // Also one that only waits for its turn: its callback may use whatever the slot is part of.
  if (action->state_ == LkPromiseAction::State::handedOver) {
    action->state_ = LkPromiseAction::State::done;
    action->dropCallback();
  }
  action->close();
}

// Resolvers.

void PromiseResolver::resolvePromise(Resolution resolution) {
  require(wasLinked_ && !hasBeenOrWillBeClosed(),
          "No promise source for resolver. Already resolved or type error?");
  Ref<PromiseResolver> alive(this);
  if (AnyPromise promise = disconnect()) {
    PromiseEngine& engine = PromiseEngine::current();
    engine.resolve(*promise, resolution, Outcome::canceled());
    engine.drain();
    if (!closesWithPromise_) stop();
  }
  close();
}

bool PromiseResolver::canResolvePromise() const noexcept {
  return promise_ && !promise_->isResolved_ && !hasBeenOrWillBeClosed();
}

AnyPromise PromiseResolver::disconnect() {
  AnyPromise promise(std::exchange(promise_, nullptr));
  if (promise) promise->resolver_ = nullptr;
  return promise;
}

void PromiseResolver::beginClosing() {
  isStarted_ = false;
  if (AnyPromise promise = disconnect(); promise && !promise->isResolved_)
    PromiseEngine::current().cancel(*promise);
}

void PromiseResolver::unreferenced() noexcept {
  if (promise_ && !outlivesItsReferences()) {
    PromiseEngine::current().cancelWhenIdle(promise_);
    promise_->resolver_ = nullptr;
    promise_ = nullptr;
  }
  Closeable::unreferenced();
}

void PromiseResolver::recalculate() {
  double priority = promise_->priority_;
  if (priority < LkPromises::kResolutionThreshold) {
    stop();
  } else if (!isStarted_ || startedWith_ != priority) {
    isStarted_ = true;
    startedWith_ = priority;
    Ref<PromiseResolver> alive(this);
    try {
      startResolution(priority);
    } catch (...) {  // the promise waits until it is started again or settled otherwise
    }
  }
}

void PromiseResolver::stop() {
  if (hasBeenOrWillBeClosed() || !std::exchange(isStarted_, false)) return;
  Ref<PromiseResolver> alive(this);
  try {
    stopResolution();
  } catch (...) {
    close();
  }
}

void LkPromiseResolver::resolve(Resolution resolution) {
  require(!std::exchange(wasCalled_, true), "Promise has already been resolved.");
  if (canResolvePromise()) resolvePromise(std::move(resolution));
  close();
}

void LkPromiseResolver::stopResolution() {
  if (obeysStop_) close();
}

// The module's functions.

namespace {

class PlainPromise final : public LkPromise {};

}  // namespace

AnyPromise PromiseEngine::resolved(Outcome outcome) {
  Promise promise = make<PlainPromise>();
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
      return resolution.promise_;
  }
  __builtin_unreachable();
}

AnyPromise PromiseEngine::forResolver(const Ref<PromiseResolver>& resolver,
                                      LkPromises::ResolverLink link) {
  require(bool(resolver), "No resolver");
  require(!resolver->wasLinked_, "Resolver is already connected to promise");
  Promise promise = make<PlainPromise>();
  resolver->wasLinked_ = true;
  resolver->closesWithPromise_ = link.closeTarget;
  resolver->promise_ = promise.get();
  promise->resolver_ = resolver.get();
  if (link.retained) promise->keptResolver_ = resolver;
  return promise;
}

namespace LkPromises {

AnyPromise resolvedPromiseP(Outcome outcome) { return PromiseEngine::resolved(std::move(outcome)); }

AnyPromise canceledPromiseP() { return resolvedPromiseP(Outcome::canceled()); }

PromiseAndResolver promiseP(bool obeysStop) {
  auto resolver = make<LkPromiseResolver>(obeysStop);
  Promise promise = promiseForResolverP(resolver, {.retained = false, .closeTarget = obeysStop});
  return {std::move(promise), std::move(resolver)};
}

AnyPromise promiseForResolverP(Ref<PromiseResolver> resolver, ResolverLink link) {
  return PromiseEngine::forResolver(resolver, link);
}

Ref<Closeable> makeRunUntilDonePool() { return make<RunUntilDonePool>(); }

bool runUntilDoneIsEmpty(const std::function<void(std::string_view)>& report) {
  Closeable* pool = PromiseEngine::current().defaultPool();
  if (pool->keptCount() == 0) return true;
  if (report)
    report("Unexpected entry in the run until done pool: " + std::to_string(pool->keptCount()));
  return false;
}

size_t DEBUG_getLimboCount() { return PromiseEngine::current().limboCount(); }

}  // namespace LkPromises

}  // namespace talvo
