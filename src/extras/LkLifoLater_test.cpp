#include "extras/LkLifoLater.h"

#include "core/HxIdle.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct EpochStacks : sim::Simulated {
  /// Records the name when the epoch becomes true.
  void note(const AnyBehavior& epoch, const std::string& name) {
    EXPECT_EQ(epoch->valueNow(), false);
    epoch->onDataE([this, name](bool value) {
      if (value) turns.push_back(name);
    });
  }
  std::vector<std::string> turns;
};

TEST_F(EpochStacks, theNewestEpochHasItsTurnFirst) {
  Ref<LkEpochStack> stack = LkLifoLater::makeEpochStack();
  Behavior active = stack->activeB();
  stack->signalEpochBoundary(true);
  EXPECT_EQ(active->valueNow(), false);

  Behavior a = stack->getEpochB();
  EXPECT_EQ(stack->getEpochB(), a);
  a->close();  // has no effect on the others that share it
  note(a, "a");
  for (const char* name : {"b", "c"}) {
    stack->signalEpochBoundary(false);
    note(stack->getEpochB(), name);
  }
  stack->signalEpochBoundary(true);
  EXPECT_THAT(turns, ElementsAre("c"));
  note(stack->getEpochB(), "d");
  stack->signalEpochBoundary(true);
  stack->signalEpochBoundary(true);
  EXPECT_EQ(active->valueNow(), true);
  EXPECT_FALSE(a->isDone());
  stack->signalEpochBoundary(true);
  EXPECT_THAT(turns, ElementsAre("c", "d", "b", "a"));
  EXPECT_EQ(a->valueNow(), true);
  EXPECT_TRUE(a->isDone());
  EXPECT_EQ(active->valueNow(), false);
}

TEST_F(EpochStacks, aClosedStackEndsItsEpochsWithoutTheirTurn) {
  Ref<LkEpochStack> stack = LkLifoLater::makeEpochStack();
  Behavior epoch = stack->getEpochB();
  stack->close();
  EXPECT_TRUE(epoch->isDone());
  EXPECT_EQ(epoch->valueNow(), false);
  stack->signalEpochBoundary(true);
  EXPECT_THROW(stack->getEpochB(), Error);
}

TEST_F(EpochStacks, theThreadEndsOneStandardEpochAtATime) {
  for (auto moment : {LkLifoLater::Moment::later, LkLifoLater::Moment::idle}) {
    turns.clear();
    Behavior first = LkLifoLater::epochB(moment);
    EXPECT_EQ(LkLifoLater::epochB(moment), first);
    note(first, "first");
    LkLifoLater::finishStandardEpochs();
    note(LkLifoLater::epochB(moment), "second");
    // Requests after an urgent batch get another epoch.
    HxIdle::doASAP([&] { note(LkLifoLater::epochB(moment), "third"); });
    EXPECT_THAT(turns, IsEmpty());
    world.runUntil([&] { return !turns.empty(); });
    EXPECT_THAT(turns, ElementsAre("third"));
    world.runUntilQuiet();
    EXPECT_THAT(turns, ElementsAre("third", "second", "first"));
  }
}

}  // namespace
}  // namespace talvo
