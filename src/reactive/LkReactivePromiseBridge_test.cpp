#include "reactive/LkReactivePromiseBridge.h"

#include "core/HxIdle.h"
#include "core/HxUnknown.h"
#include "testing/ErrorOf.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkReactivePromiseBridge;
using testing::ElementsAre;

struct PromiseBridge : sim::Simulated {
  /// Lets the world run until nothing happens any more, and returns what the event has sent
  /// meanwhile.
  std::vector<std::string> sentBy(const Event& event) {
    std::vector<std::string> sent;
    Event sink = event->onDataE([&](Args values) { sent.push_back(Packed(values).toText()); })
                     ->onErrorE([&](std::string message) { sent.push_back("error " + message); })
                     ->onDoneE([&] { sent.push_back("end"); });
    world.runUntilQuiet();
    return sent;
  }
};

TEST_F(PromiseBridge, aBehaviourHoldsTheOutcomeOnceItIsThere) {
  auto [promise, resolver] = LkPromises::promiseP(/*obeysStop=*/true);
  Behavior now = promise->untilResolvedB("loading");
  EXPECT_EQ(now->valueNow(), "loading");
  resolver->resolve(Outcome::error("offline"));
  EXPECT_EQ(now->errorNow(), "offline");
  EXPECT_TRUE(now->isDone());
  EXPECT_EQ(promiseToBehavior(LkPromises::resolvedPromiseP(Outcome::data(1, 2)))->packedNow(),
            Packed({1, 2}));
  EXPECT_EQ(errorOf([] { promiseToBehavior(LkPromises::canceledPromiseP()); }),
            "We should either be working with data or errors not nil");

  auto unwanted = LkPromises::promiseP(/*obeysStop=*/true);
  promiseToBehavior(unwanted.promise)->close();
  EXPECT_TRUE(unwanted.promise->isCanceled());
}

TEST_F(PromiseBridge, anEventSendsTheOutcomeToWhoeverHearsIt) {
  auto [promise, resolver] = LkPromises::promiseP();
  Event event = promiseToEvent(promise);
  HxIdle::onIdleDo([resolver] { resolver->resolve(Outcome::data(1, 2)); });
  EXPECT_THAT(sentBy(event), ElementsAre("LkRPackedValues.tuple( 1, 2)", "end"));
  // A promise that resolved before anybody could listen.
  EXPECT_THAT(sentBy(promiseToEvent(LkPromises::resolvedPromiseP(Outcome::data("here")))),
              ElementsAre("here", "end"));
  EXPECT_THAT(sentBy(promiseToEvent(LkPromises::resolvedPromiseP(Outcome::error("offline")))),
              ElementsAre("error offline", "end"));
  EXPECT_THAT(sentBy(promiseToEvent(LkPromises::canceledPromiseP())), ElementsAre("end"));
}

TEST_F(PromiseBridge, aPromiseBringsTheFirstValueThatPasses) {
  auto isLarge = [](double x) { return x > 10; };
  struct Case {
    std::function<void(const VariableBehavior&)> change;
    std::string outcome;
  };
  const Case cases[] = {
      {[](auto& x) { x->set(3), x->set(20), x->set(30); }, "data, 20"},
      {[](auto& x) { x->set(Value()), x->set(HxUnknown::value()), x->set(20); }, "data, 20"},
      {[](auto& x) { x->setError("lost"), x->set(20); }, "error, lost"},
      {[](auto& x) { x->close(); }, "canceled"},
  };
  for (auto& [change, outcome] : cases) {
    VariableBehavior x = LkReactive::variableB(1);
    Promise promise = behaviorToPromise(x, isLarge);
    EXPECT_FALSE(promise->isResolved());
    change(x);
    EXPECT_EQ(outcomeOf(promise), outcome);
  }
  EXPECT_EQ(outcomeOf(behaviorToPromise(LkReactive::constantB({20, 3}), isLarge)), "data, 20, 3");
  EXPECT_EQ(outcomeOf(behaviorToPromise(LkReactive::constantB(2), isLarge)), "canceled");
  EXPECT_EQ(outcomeOf(behaviorToPromise(LkReactive::constantErrorB("lost"), isLarge)),
            "error, lost");
}

}  // namespace
}  // namespace talvo
