#include "reactive/NodeGraph.h"

#include <algorithm>
#include <deque>
#include <set>

#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

/// A node that has handles of others, as a callable with captures has.
struct Keeper final : GraphNode {
  Keeper(int id, bool isSink, std::set<int>& alive) : GraphNode(isSink), id(id), alive(alive) {
    alive.insert(id);
  }
  ~Keeper() override { alive.erase(id); }
  std::string_view className() const noexcept override { return "Keeper"; }
  void dissolve() noexcept override {
    GraphNode::dissolve();
    captured.clear();
  }
  void capture(Keeper* node) { captured.emplace_back(handleHolder()) = NodeRef<Keeper>(node); }

  const int id;
  std::set<int>& alive;
  std::deque<NodeRef<Keeper>> captured;
};

struct NodeLife : sim::Simulated {
  /// Links two nodes, unless one of them is done.
  void link(GraphNode& predecessor, GraphNode& successor) {
    if (NodeGraph::isDone(predecessor) || NodeGraph::isDone(successor)) return;
    graph.deepen(predecessor, successor);
    graph.link(predecessor, successor);
  }
  NodeGraph& graph = NodeGraph::current();
};

/// Returns the nodes that a tracing garbage collector would keep: all that can be reached from the
/// nodes referenced from outside.
std::set<int> reachable(const std::vector<NodeRef<Keeper>>& held) {
  std::vector<Keeper*> found;
  std::set<int> ids;
  auto visit = [&](GraphNode* node) {
    auto* keeper = static_cast<Keeper*>(node);
    if (ids.insert(keeper->id).second) found.push_back(keeper);
  };
  auto leadsToSink = [](GraphNode* node, auto& self) -> bool {
    if (static_cast<Keeper*>(node)->id % 5 == 0) return true;
    return std::ranges::any_of(NodeGraph::successors(*node),
                               [&](GraphNode* next) { return self(next, self); });
  };
  for (auto& node : held) visit(node.get());
  for (size_t i = 0; i < found.size(); i++) {
    for (GraphNode* node : NodeGraph::predecessors(*found[i])) visit(node);
    for (GraphNode* node : NodeGraph::successors(*found[i]))
      if (leadsToSink(node, leadsToSink)) visit(node);
    for (auto& node : found[i]->captured) visit(node.get());
  }
  return ids;
}

TEST_F(NodeLife, isThatOfReachability) {
  size_t died = 0;
  for (uint64_t seed : seeds(300)) {
    std::mt19937_64 random(seed);
    std::set<int> alive;
    std::vector<NodeRef<Keeper>> held;
    auto any = [&] { return held[random() % held.size()]; };
    int made = 0;
    for (int step = 0; step < 120; step++) {
      const auto chance = held.empty() ? 0 : random() % 100;
      if (chance < 35) {
        const int id = made++;
        NodeRef<Keeper> node = make<Keeper>(id, id % 5 == 0, alive);
        for (auto count = held.empty() ? 0 : random() % 3; count > 0; count--) link(*any(), *node);
        held.push_back(node);
      } else if (chance < 70) {
        std::swap(held[random() % held.size()], held.back());
        held.pop_back();
      } else if (chance < 82) {
        any()->capture(any().get());
      } else if (chance < 86) {
        any()->captured.clear();
      } else if (chance < 92) {
        try {
          link(*any(), *any());
        } catch (const Error&) {
          // The link would close a cycle, and was refused.
        }
      } else if (chance < 96) {
        auto node = any();
        auto successors = NodeGraph::successors(*node);
        if (!successors.empty()) graph.unlink(*node, *successors[random() % successors.size()]);
      } else if (chance < 98) {
        graph.disconnect(*any());
      } else {
        universe.runHousekeeping();
      }
      if (random() % 4 == 0) {
        const std::set<int> expected = reachable(held);
        universe.runHousekeeping();
        ASSERT_EQ(alive, expected) << "seed " << seed << ", step " << step;
      }
    }
    held.clear();
    universe.runHousekeeping();
    ASSERT_THAT(alive, IsEmpty()) << "seed " << seed;
    died += made;
  }
  EXPECT_GT(died, 10 * seeds(300).size());
}

TEST_F(NodeLife, weakReferenceRevivesUntilTheHouseIsKept) {
  std::set<int> alive;
  NodeRef<Keeper> node = make<Keeper>(1, false, alive);
  Weak<Keeper> known(node.get());
  node = nullptr;
  node = known.lock();
  universe.runHousekeeping();
  EXPECT_THAT(alive, ElementsAre(1));
  node = nullptr;
  universe.runHousekeeping();
  EXPECT_FALSE(known);
}

struct PlainNode final : GraphNode {
  explicit PlainNode(bool isSink) : GraphNode(isSink) {}
  std::string_view className() const noexcept override { return "PlainNode"; }
};

TEST_F(NodeLife, manyLinksGoWithoutEndingTheStack) {
  NodeRef<PlainNode> first = make<PlainNode>(false), last = first;
  for (int i = 1; i < 200'000; i++) {
    NodeRef<PlainNode> next = make<PlainNode>(i == 199'999);
    link(*last, *next);
    last = next;
  }
  EXPECT_EQ(NodeGraph::depth(*last), 200'000);
  universe.runHousekeeping();
  EXPECT_EQ(universe.liveObjects()["PlainNode"], 200'000u);
}

}  // namespace
}  // namespace talvo
