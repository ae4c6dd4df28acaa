#include "reactive/NodeGraph.h"

#include <algorithm>
#include <deque>
#include <set>

#include "reactive/LkRDirectedAcyclicGraph.h"
#include "testing/Seeds.h"
#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkRDirectedAcyclicGraph::DAGNode;
using LkRDirectedAcyclicGraph::DAGRef;
using LkRDirectedAcyclicGraph::makeDAGFunctions;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::ThrowsMessage;
using testing::UnorderedElementsAre;

/// A node that holds handles of others, as a callable with captures does.
struct Keeper final : DAGNode {
  Keeper(int id, bool isSink, std::set<int>& alive) : DAGNode(isSink), id(id), alive(alive) {
    alive.insert(id);
  }
  ~Keeper() override { alive.erase(id); }
  void dissolve() noexcept override {
    DAGNode::dissolve();
    captured.clear();
  }
  void capture(Keeper* node) { captured.emplace_back(holder()) = NodeRef<Keeper>(node); }

  const int id;
  std::set<int>& alive;
  std::deque<NodeRef<Keeper>> captured;
};

struct NodeLife : sim::Simulated {};

/// What a tracing collector would keep: all that can be reached from what is held from outside.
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
    auto graph = makeDAGFunctions();
    std::set<int> alive;
    std::vector<NodeRef<Keeper>> held;
    auto any = [&] { return held[random() % held.size()]; };
    int made = 0;
    for (int step = 0; step < 120; step++) {
      const auto chance = held.empty() ? 0 : random() % 100;
      if (chance < 35) {
        const int id = made++;
        NodeRef<Keeper> node = make<Keeper>(id, id % 5 == 0, alive);
        graph.initNode(node, "node");
        for (auto count = held.empty() ? 0 : random() % 3; count > 0; count--)
          graph.addLink(any(), node);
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
          graph.addLink(any(), any());
        } catch (const Error&) {
          // A cycle, or a successor that is done.
        }
      } else if (chance < 96) {
        auto node = any();
        auto successors = graph.successors(node);
        if (!successors.empty()) graph.removeLink(node, successors[random() % successors.size()]);
      } else if (chance < 98) {
        graph.disconnectNodeAndMarkAsDone(any());
      } else {
        universe.keepHouse();
      }
      if (random() % 4 == 0) {
        const std::set<int> expected = reachable(held);
        universe.keepHouse();
        ASSERT_EQ(alive, expected) << "seed " << seed << ", step " << step;
      }
    }
    held.clear();
    universe.keepHouse();
    ASSERT_THAT(alive, IsEmpty()) << "seed " << seed;
    died += made;
  }
  EXPECT_GT(died, 10 * seeds(300).size());
}

TEST_F(NodeLife, weakReferenceRevivesUntilTheHouseIsKept) {
  std::set<int> alive;
  auto graph = makeDAGFunctions();
  NodeRef<Keeper> node = make<Keeper>(1, false, alive);
  graph.initNode(node, "node");
  Weak<Keeper> known(node.get());
  node = nullptr;
  node = known.lock();
  universe.keepHouse();
  EXPECT_THAT(alive, ElementsAre(1));
  node = nullptr;
  universe.keepHouse();
  EXPECT_FALSE(known);
}

TEST_F(NodeLife, manyLinksGoWithoutEndingTheStack) {
  std::set<int> alive;
  auto graph = makeDAGFunctions();
  DAGRef first = graph.initNode(graph.allocNode(), "node");
  DAGRef last = first;
  for (int i = 1; i < 200'000; i++)
    last = graph.initNode(graph.allocNode(i == 199'999), "node", {last});
  EXPECT_EQ(graph.getNodeDepth(last), 200'000);
  universe.keepHouse();
  EXPECT_EQ(universe.liveObjects()["LkRDirectedAcyclicGraph"], 200'000u);
}

struct Graph : sim::Simulated {
  DAGRef node(std::initializer_list<DAGRef> predecessors = {}) {
    return graph.initNode(graph.allocNode(), "node", predecessors);
  }
  LkRDirectedAcyclicGraph::DAGFunctions graph = makeDAGFunctions();
};

TEST_F(Graph, refusesCycles) {
  DAGRef a = node(), b = node({a}), c = node({a, b});
  auto isCyclic = ThrowsMessage<Error>("Cannot add cyclic link");
  EXPECT_THAT([&] { graph.addLink(c, a); }, isCyclic);
  EXPECT_THAT([&] { graph.addLink(c, b); }, isCyclic);
  EXPECT_THAT([&] { graph.addLink(a, a); }, isCyclic);
  graph.checkSuccessors(a, {b, c});
  graph.checkDepths(a);

  graph.removeLink(b, c);
  graph.addLink(c, b);
  graph.checkSuccessors(a, {b, c});
  graph.checkSuccessors(b, {});
  graph.checkSuccessors(c, {b});
  graph.checkDepths(a);
}

TEST_F(Graph, nodeThatIsDoneHasNoLinks) {
  DAGRef i = node(), j = node(), k = node({i, j}), l = node({k}), m = node({k});
  graph.disconnectNodeAndMarkAsDone(k);
  EXPECT_TRUE(graph.nodeIsDone(k));
  graph.checkSuccessors(i, {});
  graph.checkSuccessors(j, {});
  EXPECT_FALSE(graph.nodeHasPredecessor(l) || graph.nodeHasPredecessor(m));
  graph.disconnectNodeAndMarkAsDone(l);
  EXPECT_THAT([&] { graph.addLink(m, l); },
              ThrowsMessage<Error>("addLink: successor should not be done"));
  EXPECT_THAT([&] { graph.markNodeAsBase(l); },
              ThrowsMessage<Error>("Cannot change base status for a done node."));
}

TEST_F(Graph, baseNodesStopDepths) {
  DAGRef n = node(), o = node({n}), p = node({o}), r = node();
  DAGRef q = graph.initNode(graph.allocNode(), "base", {}, true);
  graph.addLink(q, r);
  graph.addLink(o, q);
  EXPECT_TRUE(graph.nodeIsBase(q));
  EXPECT_FALSE(graph.nodeIsBase(p));
  EXPECT_EQ(graph.getNodeDepth(r), 1);
  graph.addLink(r, n);  // closes a cycle through the base node
  graph.checkDepths(n);
}

TEST_F(Graph, tellsOfSuccessorsAndKnowsItsOwnNodes) {
  std::vector<std::string> told;
  auto name = [](const DAGNode& node) { return node.references() ? "node" : "none"; };
  auto watched = makeDAGFunctions({name, [&](DAGNode&) { told.push_back("first"); },
                                   [&](DAGNode&) { told.push_back("lost"); }});
  DAGRef a = watched.initNode(watched.allocNode(), "a"),
         b = watched.initNode(watched.allocNode(), "b");
  watched.addLink(a, b);
  watched.addLink(a, b);
  watched.removeLink(a, b);
  watched.removeLink(a, b);
  watched.addLink(a, b);
  watched.disconnectNodeAndMarkAsDone(a);
  EXPECT_THAT(told, ElementsAre("first", "lost", "lost"));

  EXPECT_FALSE(graph.isNode(b));
  EXPECT_THAT([&] { graph.addLink(node(), b); },
              ThrowsMessage<Error>("Expected to be passed a node (addLink: successor)"));
  EXPECT_THAT([&] { watched.initNode(b, "again"); },
              ThrowsMessage<Error>("Node table appears to have already been used."));
  EXPECT_THAT([&] { watched.checkSuccessors(b, {b}); },
              ThrowsMessage<Error>("Successor not linked (node -> node)"));
}

}  // namespace
}  // namespace talvo
