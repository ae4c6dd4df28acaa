#include "reactive/LkReactivePromiseBridge.h"

#include "core/HxIdle.h"

namespace talvo::LkReactivePromiseBridge {

namespace {

Packed packed(const Outcome& outcome) {
  if (outcome.isData()) return outcome.values();
  if (outcome.isError()) return LkRPackedValues::error(outcome[0]);
  throw Error("We should either be working with data or errors not " +
              (outcome.isCanceled() ? "nil" : std::string(outcome.status())));
}

/// Resolves with the first value or error that a node sends. The promise keeps this resolver alive.
class FirstOccurrence final : public PromiseResolver {
 public:
  ~FirstOccurrence() override { closeSinks(); }
  std::string_view className() const noexcept override { return "FirstOccurrence"; }

  void listenTo(const Event& node) {
    auto resolve = [this](const Resolution& resolution) {
      if (canResolvePromise()) resolvePromise(resolution);
    };
    sinks_ = {
        node->onDataE([resolve](Args values) { resolve(Outcome("data", values)); }),
        node->onErrorE([resolve](Value message) { resolve(Outcome::error(message.toText())); }),
        node->onDoneE([resolve] { resolve(Outcome::canceled()); })};
    if (!canResolvePromise()) closeSinks();  // the node had already ended
  }
  /// Does nothing: a value that arrives while nobody requests the outcome still counts.
  void stopResolution() override {}

 protected:
  void onClose() override { closeSinks(); }

 private:
  void closeSinks() {
    for (Event& sink : std::exchange(sinks_, {})) sink->close();
  }
  std::vector<Event> sinks_;
};

}  // namespace

AnyBehavior promiseToBehavior(const AnyPromise& promise, Packed startingValue) {
  if (promise->isResolved()) {
    promise.get()->markUsed();
    Packed outcome = packed(promise->outcome());
    return LkReactive::constantB(outcome);
  }
  VariableBehavior variable = LkReactive::variableB(std::move(startingValue));
  Behavior relay = variable->relayB();
  promise
      ->whenResolvedDo([variable](const Outcome& outcome) {
        if (outcome.isData() || outcome.isError()) variable->set(packed(outcome));
        variable->close();
      })
      ->suppressCloseLogging()
      ->attachTo(relay.get());
  return relay;
}

Event promiseToEvent(const AnyPromise& promise) {
  SourceEvent source = LkReactive::sourceE();
  Event relay = source->relayE();
  auto send = [source](const Outcome& outcome) {
    if (outcome.isData() || outcome.isError()) source->post(packed(outcome));
    source->close();
  };
  // While this function runs, nobody can listen to the event yet.
  auto isMade = std::make_shared<bool>(false);
  promise
      ->whenResolvedDo([send, isMade](const Outcome& outcome) {
        if (*isMade) return send(outcome);
        HxIdle::doLater([send, outcome] { send(outcome); });
      })
      ->suppressCloseLogging()
      ->attachTo(relay.get());
  *isMade = true;
  return relay;
}

AnyPromise behaviorToPromise(const AnyBehavior& behavior, NodeFunction test) {
  if (behavior->isErrorNow())
    return LkPromises::resolvedPromiseP(Outcome::error(behavior->errorNow()));
  // A filter would let through the values that `test` can't take, such as an absent one.
  auto passes = [test = std::move(test).as("behaviorToPromise")](Args values) mutable {
    const Reaction answer = test(values);
    return answer.kind == Reaction::Kind::value && answer.value.first().isTrue();
  };
  Values now = behavior->valuesNow();
  if (passes(now)) return LkPromises::resolvedPromiseP(Outcome("data", now));
  auto first = make<FirstOccurrence>();
  AnyPromise promise =
      LkPromises::promiseForResolverP(first, {.retained = true, .closeTarget = false});
  first->listenTo(behavior->filterE(std::move(passes))->takeE(1));
  return promise;
}

}  // namespace talvo::LkReactivePromiseBridge
