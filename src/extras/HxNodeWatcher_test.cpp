/*
 * Creates nodes in two functions, lets simulated time run past each report, and compares what is
 * printed. The fixture keeps the nodes alive, so the counts add up from report to report. A second
 * watcher, which is switched off, shows that kinds are kept even without reports.
 */
#include "extras/HxNodeWatcher.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

struct Node final : Object {
  explicit Node(HxNodeWatcher& watcher) { watcher.watchNode(this); }
  std::string_view className() const noexcept override { return "Node"; }
};

struct HxNodeWatcherTest : sim::Simulated {
  std::vector<Ref<Node>> nodes;
  void TearDown() override {
    nodes.clear();
    Simulated::TearDown();
  }
  // Not inlined, so that the traceback names this function as the place of creation.
  [[gnu::noinline]] void makeThree(HxNodeWatcher& watcher) {
    for (int i = 0; i < 3; i++) nodes.push_back(make<Node>(watcher));
  }
  [[gnu::noinline]] void makeTwo(HxNodeWatcher& watcher) {
    for (int i = 0; i < 2; i++) nodes.push_back(make<Node>(watcher));
  }
};

TEST_F(HxNodeWatcherTest, ReportsWhereABurstOfNodesWasMade) {
  HxNodeWatcher watcher("reactive", true, 5);
  makeThree(watcher);
  make<Node>(watcher);                       // is destroyed immediately, and doesn't count
  watcher.watchNode(nodes[0].get(), "map");  // only sets the node's kind
  // Runs just past the 5-second interval. The extra 0.1 adds up, but the 23 runs of this test take
  // 117.3 seconds, which still makes 23 reports.
  world.runFor(5.1);
  EXPECT_THAT(device.printed(),
              ElementsAre("main: Currently has 3 reactive nodes (delta = 3)\n\n"));
  // Each round adds 5 nodes, enough for a burst with this watcher, but these are epochs 1 to 20,
  // so each prints its count alone.
  for (int report = 1; report < 21; report++) {
    makeThree(watcher);
    makeTwo(watcher);
    world.runFor(5.1);
  }
  EXPECT_EQ(device.printed().size(), 21u) << "a program that starts makes many nodes";

  device.printed().clear();
  // The smaller group is created first, yet the report has to list the group of three before it.
  makeTwo(watcher);
  makeThree(watcher);
  world.runFor(5.1);
  ASSERT_EQ(device.printed().size(), 2u);
  // The first 3 nodes, 20 rounds of 5 and the last 5 make 108. This is epoch 21, so details
  // follow.
  EXPECT_EQ(device.printed()[0], "main: Currently has 108 reactive nodes (delta = 5)\n\n");
  // Matches a traceback through the line that ends in Node and into the next one, which has to end
  // in the name of the function that made the node.
  std::string place = "stack traceback:\n[^:]*[^\n]*Node\n[^\n]*";
  EXPECT_THAT(device.printed()[1],
              MatchesRegex("main: Created net 5 new reactive nodes in past 5 seconds\n\n\n"
                           "3 new reactive nodes :: " +
                           place +
                           "::makeThree\n.*"
                           "2 new reactive nodes :: " +
                           place +
                           "::makeTwo\n.*"
                           "\n\n----------------------------------\n"));

  device.printed().clear();
  makeTwo(watcher);
  world.runFor(5.1);
  EXPECT_EQ(device.printed().size(), 1u) << "two are no burst";
}

TEST_F(HxNodeWatcherTest, KnowsItsNodesAndReportsNothingWhenSwitchedOff) {
  HxNodeWatcher watcher("promise", false, 1);
  makeThree(watcher);
  watcher.watchNode(nodes[1].get(), "behavior");
  // A kind of false is kept, but isNode then answers as it does for a value that was never
  // watched.
  watcher.watchNode(nodes[2].get(), false);
  EXPECT_EQ(watcher.getNodeKind(nodes[0]), Value(true));
  EXPECT_EQ(watcher.getNodeKind(nodes[1]), Value("behavior"));
  EXPECT_TRUE(watcher.isNode(nodes[0]) && watcher.isNode(nodes[1]));
  EXPECT_FALSE(watcher.isNode(nodes[2]) || watcher.isNode("behavior"));
  // No report has been scheduled, so nothing is due.
  EXPECT_EQ(universe.nextDue(), Universe::kNever);
  world.runFor(200);
  EXPECT_THAT(device.printed(), IsEmpty());
}

}  // namespace
}  // namespace talvo
