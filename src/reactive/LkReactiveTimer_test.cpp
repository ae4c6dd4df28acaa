#include "reactive/LkReactiveTimer.h"

#include "reactive/HxIdle_promises.h"
#include "reactive/HxTimer_promises.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using namespace LkReactiveTimer;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pair;

class LkReactiveTimerTest : public sim::Simulated {
 protected:
  using Seen = std::vector<std::pair<double, std::string>>;
  /// Records what the node sends, with the time since the start of the test.
  Event watch(const Event& node) {
    Event data = node->onDataE([this](Value value) { note(value.toText()); });
    Event errors = data->onErrorE([this](Value error) { note("error " + error.toText()); });
    return errors->onDoneE([this] { note("end"); });
  }
  void note(std::string what) { seen.emplace_back(world.now() - start, std::move(what)); }
  static auto at(double time, const char* what) { return Pair(DoubleNear(time, 0.15), what); }

  const double start = world.now();
  Seen seen;
};

TEST_F(LkReactiveTimerTest, SendsAfterADelay) {
  Event timer = watch(timerE(2));
  Event closed = timerE(1);
  Event watched = watch(closed);
  closed->close();
  EXPECT_THROW(timerE(-1), Error);
  world.runFor(5);
  EXPECT_THAT(seen, ElementsAre(at(0, "end"), at(2, "true"), at(2, "end")));
}

TEST_F(LkReactiveTimerTest, RepeatsUntilClosed) {
  Event ticks = repeatingE(1);
  Event watched = watch(ticks);
  world.runFor(3.5);
  ticks->close();
  world.runFor(5);
  EXPECT_THAT(seen, ElementsAre(at(1, "true"), at(2, "true"), at(3, "true"), at(3.5, "end")));
}

TEST_F(LkReactiveTimerTest, ChangesAfterADelay) {
  Behavior value = timedSeqB("< notyet >", 2, 0);
  EXPECT_EQ(value->valueNow(), Value("< notyet >"));
  Behavior later = falseThenTrueB(LATER);
  EXPECT_EQ(laterB(), laterB());
  EXPECT_EQ(later->valueNow(), Value(false));
  world.runUntilQuiet();
  EXPECT_EQ(later->valueNow(), Value(true));
  EXPECT_EQ(laterB()->valueNow(), Value(false)) << "a new one";
  world.runFor(2.2);
  EXPECT_EQ(value->valueNow(), Value(0));
  EXPECT_TRUE(value->isDone());
}

TEST_F(LkReactiveTimerTest, CalmsABurst) {
  SourceEvent source = LkReactive::sourceE();
  Event watched = watch(source->calmE(0.5));
  for (int i = 1; i <= 3; i++) {
    source->post(i);
    world.runFor(0.1);
  }
  world.runFor(2);
  EXPECT_THAT(std::exchange(seen, {}), ElementsAre(at(0, "1"), at(0.5, "3")));

  source->post(4);
  source->post(5);
  source->postError("Oops");
  source->post(6);
  source->post(7);
  source->close();
  world.runFor(2);
  EXPECT_THAT(seen, ElementsAre(at(2.3, "4"), at(2.3, "error Oops"), at(2.3, "6"), at(2.8, "7"),
                                at(2.8, "end")));
}

TEST_F(LkReactiveTimerTest, MayStartQuiet) {
  VariableBehavior variable = LkReactive::variableB("a");
  Behavior calm = variable->calmB(1, true);
  Event watched = watch(calm);
  variable->set("b");
  EXPECT_EQ(calm->valueNow(), Value("a"));
  world.runFor(2);
  EXPECT_THAT(seen, ElementsAre(at(1, "b")));
}

TEST_F(LkReactiveTimerTest, SendsWhatItHoldsAlsoWhenItsSourceHasEnded) {
  SourceEvent source = LkReactive::sourceE();
  watch(source->calmE(0.5));  // nothing else keeps the node alive
  source->post(1);
  source->post(2);
  source->close();
  source = nullptr;
  world.runFor(2);
  EXPECT_THAT(seen, ElementsAre(at(0, "1"), at(0.5, "2"), at(0.5, "end")));
}

TEST_F(LkReactiveTimerTest, SaysThatADelayIsRefusedAsOftenAsItIs) {
  SourceEvent source = LkReactive::sourceE();
  Event watched = watch(source->calmE(-1));
  source->post(1);
  source->post(2);
  const char* refused = "error LkReactive.timerE: delay must be a positive number";
  EXPECT_THAT(seen, ElementsAre(at(0, refused), at(0, refused)));
}

TEST_F(LkReactiveTimerTest, WaitsForATickAgain) {
  // An owner can be destroyed while it waits.
  struct Owner final : Closeable {
    std::string_view className() const noexcept override { return "Owner"; }
  };
  HxTimer::afterDelayP(1)->runAttachedTo(make<Owner>().get());
  EXPECT_EQ(outcomeOf(HxTimer::afterDelayP(1)), "data, true");

  // A function that waits again each time must not keep others from running.
  int waits = 0, waitsBeforeOthers = 0;
  std::function<void()> wait = [&] {
    if (++waits == 2) HxIdle::doASAP([&] { waitsBeforeOthers = waits; });
    if (waits < 100) HxTimer::afterDelayP(0)->whenResolvedDo([&] { wait(); })->runUntilDone();
  };
  wait();
  world.runFor(10);
  EXPECT_EQ(waits, 100);
  EXPECT_EQ(waitsBeforeOthers, 2);
}

TEST_F(LkReactiveTimerTest, PromisesOfLaterMoments) {
  Promise first = HxTimer::afterDelayP(1);
  EXPECT_EQ(first, HxTimer::afterDelayP(1)) << "one promise for each tick";
  EXPECT_THROW((void)HxTimer::afterDelayP(-1), Error);
  std::vector<AnyPromise> soon{HxIdle::onIdleP(), HxIdle::laterP(), HxIdle::asapP()};
  EXPECT_EQ(soon[1], HxIdle::laterP());
  for (auto& promise : soon) promise->runUntilDone();
  first->runUntilDone();
  world.runUntilQuiet();
  for (auto& promise : soon) EXPECT_EQ(promise->outcome().toText(), "data, true");
  EXPECT_FALSE(first->isResolved());
  world.runFor(1.1);
  EXPECT_EQ(first->outcome().toText(), "data, true");
}

}  // namespace
}  // namespace talvo
