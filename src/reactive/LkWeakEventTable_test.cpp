#include "reactive/LkWeakEventTable.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;

struct WeakEventTable : sim::Simulated {
  Ref<LkWeakEventTable> table = LkReactive::makeWeakEventTable("< initial >");
  void TearDown() override {
    table = nullptr;
    Simulated::TearDown();
  }
};

TEST_F(WeakEventTable, keysExistWhileSomebodyListens) {
  bool existed = true;
  Behavior foo = table->behaviorB("foo", &existed);
  EXPECT_FALSE(existed);
  EXPECT_EQ(foo->valueNow(), "< initial >");
  EXPECT_TRUE(table->postToEvent("foo", "Hello"));
  EXPECT_EQ(foo->valueNow(), "Hello");
  EXPECT_EQ(table->behaviorB("foo", &existed), foo);
  EXPECT_TRUE(existed);

  Event baz = table->eventE("baz");
  EXPECT_EQ(table->eventE("baz"), baz);
  std::string error;
  baz->onErrorE([&](std::string message) { error = message; });
  table->postErrorToEvent("baz", "BOOM!");
  EXPECT_EQ(error, "BOOM!");

  EXPECT_FALSE(table->postToEvent("blah", 4));
  EXPECT_THAT(table->eventKeys(), ElementsAre("baz", "foo"));
  EXPECT_TRUE(table->closeEvent("baz"));
  EXPECT_FALSE(LkReactive::isEventNode(baz));
  EXPECT_FALSE(table->closeEvent("baz") || table->eventExists("baz"));
  EXPECT_THAT(table->eventKeys(), ElementsAre("foo"));
}

TEST_F(WeakEventTable, whatIsMadeOfABehaviourKeepsItsKey) {
  int calls = 0;
  Behavior seen = table->behaviorB("foo")->onDataB([&](Value) { ++calls; });
  universe.runHousekeeping();
  EXPECT_TRUE(table->postToEvent("foo", "Still here!"));
  EXPECT_EQ(seen->valueNow(), "Still here!");
  EXPECT_EQ(calls, 2);
  table->close();
  universe.runHousekeeping();
  EXPECT_THAT(universe.liveObjects(), testing::SizeIs(2)) << "the table and the closed behaviour";
  EXPECT_EQ(seen->valueNow(), "Still here!");
}

TEST_F(WeakEventTable, whatNobodyHoldsIsForgotten) {
  for (int i = 0; i < 1000; i++) table->behaviorB(std::to_string(i));
  universe.runHousekeeping();
  EXPECT_FALSE(table->eventExists("7"));
  EXPECT_THAT(table->eventKeys(), testing::IsEmpty());
  EXPECT_EQ(table->behaviorB("7")->valueNow(), "< initial >");
}

}  // namespace
}  // namespace talvo
