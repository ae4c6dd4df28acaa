/*
 * Builds graphs on the links and depths that the reactive engine's NodeGraph keeps, and adds
 * kinds, callbacks and a check that a node belongs to the graph. A node has to pass through
 * `initNode` first, which sets the `graph_` that `isNode` and `assertNode` compare. Functions that
 * work on the graph's nodes get them from `assertNode`; `link` and `unlink` then change the links
 * without checking this again, and call the callbacks of the options.
 */
#include "extras/LkRDirectedAcyclicGraph.h"

#include "core/Contains.h"
#include "core/Error.h"
#include "core/HxDebugTraceback.h"

namespace talvo::LkRDirectedAcyclicGraph {

namespace {

/// Returns whether the two nodes are linked. Either of them may have thousands of links, such as an
/// album and its photos, so this doesn't search a long list of successors.
bool isLinked(NodeGraph& graph, const DAGNode& predecessor, const DAGNode& successor) {
  // A list that ends or shows the successor within 16 steps gives the answer. Otherwise the
  // predecessors of the successor are searched: for an album with 20000 photos, that is 16 steps
  // and then the few predecessors of one photo.
  constexpr int kMostSuccessors = 16;
  NodeGraph::Successors successors(graph, predecessor, graph.moment);
  for (int i = 0; i < kMostSuccessors; i++) {
    const GraphNode* next = successors.next();
    if (!next || next == &successor) return next;
  }
  return contains(NodeGraph::predecessors(successor), &predecessor);
}

}  // namespace

DAGNode& DAGFunctions::assertNode(const DAGRef& node, const char* context) const {
  if (!isNode(node))
    throw Error("Expected to be passed a node" +
                (context ? " (" + std::string(context) + "): " : ": ") +
                HxDebugTraceback::traceback().toText());
  return *node;
}

std::string DAGFunctions::nameOf(const DAGNode& node) const {
  return options_.nodeName ? options_.nodeName(node) : "< >";
}

DAGRef DAGFunctions::initNode(DAGRef node, std::string kind,
                              std::initializer_list<DAGRef> predecessors, bool isBase) {
  if (node->graph_) throw Error("Node table appears to have already been used.");
  // The predecessors are checked before the node is changed, so a wrong one leaves the node
  // unused. A node named as its own predecessor fails here too, as its `graph_` isn't set yet.
  for (const DAGRef& predecessor : predecessors)
    if (predecessor) assertNode(predecessor, "initNode: predecessor");
  node->graph_ = this;
  node->kind_ = std::move(kind);
  if (isBase) NodeGraph::setBase(*node);
  for (const DAGRef& predecessor : predecessors)
    if (predecessor) link(*predecessor, *node);
  return node;
}

bool DAGFunctions::isNode(const Value& value) const noexcept {
  auto* node = value.as<DAGNode>();
  return node && node->graph_ == this;
}

void DAGFunctions::addLink(const DAGRef& predecessor, const DAGRef& successor) {
  DAGNode& from = assertNode(predecessor, "addLink: predecessor");
  DAGNode& to = assertNode(successor, "addLink: successor");
  if (NodeGraph::isDone(to)) throw Error("addLink: successor should not be done");
  link(from, to);
}

void DAGFunctions::link(DAGNode& predecessor, DAGNode& successor) {
  // A predecessor that is done gets no new links. `addLink` and `initNode` pass over it without an
  // Error.
  if (NodeGraph::isDone(predecessor)) return;
  // This comes first: if it raises an Error, the flag below isn't set and no callback has run.
  links_.deepen(predecessor, successor);
  if (isLinked(links_, predecessor, successor)) return;
  // The flag is never reset, so a node that loses its successors and gains one again isn't
  // reported twice.
  if (!std::exchange(predecessor.hadSuccessor_, true) && options_.gainedFirstSuccessor)
    options_.gainedFirstSuccessor(predecessor);
  links_.link(predecessor, successor);
}

void DAGFunctions::removeLink(const DAGRef& predecessor, const DAGRef& successor) {
  unlink(assertNode(predecessor, "removeLink: predecessor"),
         assertNode(successor, "removeLink: successor"));
}

void DAGFunctions::unlink(DAGNode& predecessor, DAGNode& successor) {
  if (links_.unlink(predecessor, successor) && options_.lostSuccessor)
    options_.lostSuccessor(successor);
}

void DAGFunctions::disconnectNodeAndMarkAsDone(const DAGRef& ref) {
  DAGNode& node = assertNode(ref, "disconnectNodeAndMarkAsDone");
  // The links go one by one through `unlink`, so that `lostSuccessor` is called for each, before
  // `disconnect` ends the node.
  for (GraphNode* successor : NodeGraph::successors(node))
    unlink(node, static_cast<DAGNode&>(*successor));
  for (GraphNode* predecessor : NodeGraph::predecessors(node))
    unlink(static_cast<DAGNode&>(*predecessor), node);
  links_.disconnect(node);
}

void DAGFunctions::markNodeAsBase(const DAGRef& ref) {
  DAGNode& node = assertNode(ref, "markNodeAsBase");
  if (NodeGraph::isDone(node)) throw Error("Cannot change base status for a done node.");
  NodeGraph::setBase(node);
}

std::vector<DAGRef> DAGFunctions::iterSuccessors(const DAGRef& node) const {
  std::vector<DAGRef> result;
  for (GraphNode* successor : NodeGraph::successors(assertNode(node, "iterSuccessors")))
    result.emplace_back(static_cast<DAGNode*>(successor));
  return result;
}

bool DAGFunctions::nodeHasPredecessor(const DAGRef& node) const {
  return NodeGraph::hasPredecessor(assertNode(node, "nodeHasPredecessor"));
}

bool DAGFunctions::nodeIsBase(const DAGRef& node) const {
  return NodeGraph::depth(assertNode(node, "nodeIsBase")) == NodeGraph::kBase;
}

bool DAGFunctions::nodeIsDone(const DAGRef& node) const {
  return NodeGraph::isDone(assertNode(node, "nodeIsDone"));
}

int DAGFunctions::getNodeDepth(const DAGRef& node) const {
  return NodeGraph::depth(assertNode(node, "getNodeDepth"));
}

const std::string& DAGFunctions::getNodeKind(const DAGRef& node) const {
  return assertNode(node, "getNodeKind").kind_;
}

void DAGFunctions::checkDepths(const DAGRef& node) const {
  // There may be cycles through base nodes, so each node is only checked once.
  std::vector<GraphNode*> reached{&assertNode(node, "checkDepths")};
  if (NodeGraph::isDone(*node)) throw Error("node depth is too small");
  // An index is used because `reached` grows inside the loop, which can make iterators invalid.
  for (size_t i = 0; i < reached.size(); i++)
    for (GraphNode* successor : NodeGraph::successors(*reached[i])) {
      const int depth = NodeGraph::depth(*successor);
      // A link may lead back to a base node from any depth. If base q leads to r at 1, n at 2 and
      // o at 3, the link from o to q goes from 3 to 0 and is allowed.
      if (depth != NodeGraph::kBase && depth <= NodeGraph::depth(*reached[i]))
        throw Error("node depth is too small");
      if (!contains(reached, successor)) reached.push_back(successor);
    }
}

void DAGFunctions::checkSuccessors(const DAGRef& ref, const std::vector<DAGRef>& expected) const {
  const DAGNode& node = assertNode(ref, "checkSuccessors: node");
  const std::vector<GraphNode*> actual = NodeGraph::successors(node);
  // Order and repeats don't count, as each list is just searched in the other: {b, b} matches a
  // node whose one successor is b.
  for (const DAGRef& each : expected) {
    const DAGNode& successor = assertNode(each, "checkSuccessors: successor");
    if (!contains(actual, &successor))
      throw Error("Successor not linked (" + nameOf(node) + " -> " + nameOf(successor) + ")");
  }
  for (GraphNode* successor : actual)
    if (!contains(expected, DAGRef(static_cast<DAGNode*>(successor))))
      throw Error("Only expected successors in list");
}

}  // namespace talvo::LkRDirectedAcyclicGraph
