/*
 * Tests the graph functions with small graphs of linked nodes: refused cycles, nodes that are
 * done, base nodes, long lists of links, callbacks and nodes of another graph. Expected links and
 * depths are compared with `checkSuccessors` and `checkDepths`, which raise an Error if they don't
 * hold.
 */
#include "extras/LkRDirectedAcyclicGraph.h"

#include "testing/Simulated.h"

namespace talvo {
namespace {

using LkRDirectedAcyclicGraph::DAGNode;
using LkRDirectedAcyclicGraph::DAGRef;
using LkRDirectedAcyclicGraph::makeDAGFunctions;
using testing::ElementsAre;
using testing::ThrowsMessage;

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
  // This would have closed a cycle while b led to c. Now b has to become deeper than c, though it
  // was less deep before.
  graph.addLink(c, b);
  graph.checkSuccessors(a, {b, c});
  graph.checkSuccessors(b, {});
  graph.checkSuccessors(c, {b});
  graph.checkDepths(a);
  // b is found both times, but c, the other successor of a, isn't expected.
  EXPECT_THAT(
      [&] {
        graph.checkSuccessors(a, {b, b});
      },
      ThrowsMessage<Error>("Only expected successors in list"));
}

TEST_F(Graph, nodeThatIsDoneHasNoLinks) {
  DAGRef i = node(), j = node(), k = node({i, nullptr, j}), l = node({k}), m = node({k});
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
  EXPECT_THAT([&] { graph.checkDepths(l); }, ThrowsMessage<Error>("node depth is too small"));
}

TEST_F(Graph, baseNodesStopDepths) {
  DAGRef n = node(), o = node({n}), p = node({o}), r = node();
  DAGRef q = graph.initNode(graph.allocNode(), "base", {}, true);
  graph.addLink(q, r);
  // q keeps depth 0 although o now leads to it, so r stays at 1.
  graph.addLink(o, q);
  EXPECT_TRUE(graph.nodeIsBase(q));
  EXPECT_FALSE(graph.nodeIsBase(p));
  EXPECT_EQ(graph.getNodeDepth(r), 1);
  graph.addLink(r, n);  // closes a cycle through the base node
  graph.checkDepths(n);
}

TEST_F(Graph, aCycleThroughABaseNodeCanLoseItsSink) {
  // `this->` is needed because the new variable `node` already hides the function in its own
  // initializer.
  DAGRef base = graph.initNode(graph.allocNode(), "base", {}, true), node = this->node({base});
  DAGRef sink = graph.initNode(graph.allocNode(true), "sink", {node});
  graph.addLink(node, base);
  graph.removeLink(node, sink);
  // base and node now lead to nothing but each other. Taking this cycle apart must still work.
  graph.removeLink(node, base);
  graph.removeLink(base, node);
  graph.checkSuccessors(base, {});
  graph.checkSuccessors(node, {});
}

TEST_F(Graph, linksThousandsOfNodesToOneWithoutDelay) {
  DAGRef album = node();
  std::vector<DAGRef> photos;
  // Searching the album's whole list for each new photo would take 0 + 1 + ... + 19999, about 200
  // million steps.
  for (int i = 0; i < 20000; i++) photos.push_back(node({album}));
  graph.addLink(album, photos.back());  // they are linked already
  EXPECT_EQ(graph.iterSuccessors(album).size(), photos.size());
}

TEST_F(Graph, tellsOfSuccessorsAndKnowsItsOwnNodes) {
  std::vector<std::string> told;
  auto name = [](const DAGNode& node) { return node.references() ? "node" : "none"; };
  auto watched = makeDAGFunctions({name, [&](DAGNode&) { told.push_back("first"); },
                                   [&](DAGNode&) { told.push_back("lost"); }});
  DAGRef a = watched.initNode(watched.allocNode(), "a"),
         b = watched.initNode(watched.allocNode(), "b");
  // The first call reports "first", the second finds the link and reports nothing. Of the two
  // removals, one reports "lost". The new link isn't a first one any more, and
  // `disconnectNodeAndMarkAsDone` removes it with the second "lost".
  watched.addLink(a, b);
  watched.addLink(a, b);
  watched.removeLink(a, b);
  watched.removeLink(a, b);
  watched.addLink(a, b);
  watched.disconnectNodeAndMarkAsDone(a);
  EXPECT_THAT(told, ElementsAre("first", "lost", "lost"));

  // b belongs to `watched`, so `graph` refuses it.
  EXPECT_FALSE(graph.isNode(b));
  EXPECT_THAT([&] { graph.addLink(node(), b); },
              ThrowsMessage<Error>(testing::StartsWith(
                  "Expected to be passed a node (addLink: successor): stack traceback:\n")));
  EXPECT_THAT([&] { watched.initNode(b, "again"); },
              ThrowsMessage<Error>("Node table appears to have already been used."));
  EXPECT_THAT([&] { watched.checkSuccessors(b, {b}); },
              ThrowsMessage<Error>("Successor not linked (node -> node)"));
}

}  // namespace
}  // namespace talvo
