#include "core/HxTimer.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;
using testing::ThrowsMessage;

struct HxTimerTest : sim::Simulated {
  std::function<void(HxTimer::End)> note(std::string name) {
    return [this, name](HxTimer::End end) {
      notes.push_back(name + (end == HxTimer::End::due ? " due" : " canceled"));
    };
  }
  std::vector<std::string> notes;
};

TEST_F(HxTimerTest, RunsInTheTickAfterTheDelayAndNeverBefore) {
  // Tries many moments between two ticks, and pulses that come late.
  std::vector<std::pair<double, double>> delays;  // the requested delay and the actual one
  for (int i = 0; i < 200; i++) {
    double delay = 0.01 + i * 0.013;
    HxTimer::afterDelayDo(delay, [&, delay, start = world.now()] {
      delays.emplace_back(delay, world.now() - start);
    });
    world.runFor(0.0101);
  }
  world.runFor(5);
  ASSERT_EQ(delays.size(), 200u);
  for (auto [asked, taken] : delays) EXPECT_THAT(taken, AllOf(Ge(asked), Le(asked + 0.08)));
}

TEST_F(HxTimerTest, WhatIsDueInOneTickSharesAPulse) {
  int64_t tick = HxTimer::dueTick(1);
  HxTimer::Alarm a(tick, note("a")), b(tick, note("b")), later(tick + 1, note("later"));
  EXPECT_EQ(universe.nextDue(), static_cast<double>(tick) / 16);
  world.runFor(universe.nextDue() - world.now());
  universe.round();
  EXPECT_THAT(notes, ElementsAre("a due", "b due"));
  EXPECT_EQ(universe.nextDue(), static_cast<double>(tick + 1) / 16);
}

TEST_F(HxTimerTest, ACanceledAlarmLetsGoOfItsCallback) {
  auto held = std::make_shared<int>();
  HxTimer::Alarm alarm;
  for (int i = 0; i < 1000; i++)
    alarm = HxTimer::Alarm(HxTimer::dueTick(0.5), [held](HxTimer::End) { ADD_FAILURE(); });
  EXPECT_EQ(held.use_count(), 2) << "each replaced the one before";
  alarm.cancel();
  EXPECT_EQ(held.use_count(), 1);
  world.runFor(1);
}

TEST_F(HxTimerTest, ACanceledAlarmWakesNobody) {
  // Like the time-outs of many requests that were all answered in time.
  HxTimer::Alarm next(HxTimer::dueTick(90), note("next"));
  double due = universe.nextDue();
  for (int i = 0; i < 600; i++) {
    HxTimer::Alarm timeOut(HxTimer::dueTick(60), note("late"));
    world.runFor(0.1);
  }
  EXPECT_EQ(universe.nextDue(), due);
  next.cancel();
  EXPECT_EQ(universe.nextDue(), Universe::kNever);
}

TEST_F(HxTimerTest, ACallbackMayCancelAnotherOfItsTick) {
  HxTimer::Alarm second;
  HxTimer::Alarm first(HxTimer::dueTick(1), [&](HxTimer::End) { second.cancel(); });
  second = HxTimer::Alarm(HxTimer::dueTick(1), note("second"));
  HxTimer::Alarm third(HxTimer::dueTick(1), note("third"));
  world.runFor(2);
  EXPECT_THAT(notes, ElementsAre("third due"));
}

TEST_F(HxTimerTest, AFailingCallbackStopsNobodyElses) {
  HxTimer::afterDelayDo(0.1, [] { throw Error("nobody else's trouble"); });
  HxTimer::Alarm alarm(HxTimer::dueTick(0.1), note("next"));
  world.runFor(1);
  EXPECT_THAT(notes, ElementsAre("next due"));
}

TEST_F(HxTimerTest, RefusesDelaysThatAreNone) {
  for (double delay : {0.0, -1.0, std::nan("")})
    EXPECT_THAT([&] { HxTimer::afterDelayDo(delay, [] {}); },
                ThrowsMessage<Error>("HxTimer.afterDelayDo: delay must be a positive number"));
  HxTimer::afterDelayDo(Universe::kNever, [this] { notes.push_back("never"); });
  world.runFor(1e6);
  EXPECT_THAT(notes, IsEmpty());
}

TEST_F(HxTimerTest, IsCanceledWhenItsThreadEnds) {
  Universe other(device.process(), "other");
  std::vector<HxTimer::Alarm> alarms;
  {
    Universe::Entered inOther(other);
    HxTimer::afterDelayDo(1, [this] { notes.push_back("never"); });
    alarms.emplace_back(HxTimer::dueTick(1), [&](HxTimer::End end) {
      note("first")(end);
      alarms.emplace_back(HxTimer::dueTick(2), note("second"));
    });
    other.addTerminateHandler(
        [] { EXPECT_THAT([] { HxTimer::afterDelayDo(1, [] {}); }, testing::Throws<Error>()); });
  }
  other.end();
  EXPECT_THAT(notes, ElementsAre("first canceled", "second canceled"));
  Universe::Entered inOther(other);
  alarms.clear();
}

}  // namespace
}  // namespace talvo
