#pragma once

// The node graph of the reactive engine on its own, for graphs whose nodes carry no values.
//
//   auto graph = LkRDirectedAcyclicGraph::makeDAGFunctions();
//   auto album = graph.initNode(graph.allocNode(), "album");
//   auto photo = graph.initNode(graph.allocNode(), "photo", {album});
//
// Links, depths and what keeps a node alive are as in reactive/NodeGraph.h. In addition there are
// base nodes: they have depth 0 whatever comes before them, so a cycle through a base node is
// accepted. Each graph has its own nodes, and outlives them. It raises an Error for a node of
// another one.

#include <functional>
#include <initializer_list>

#include "reactive/NodeGraph.h"

namespace talvo::LkRDirectedAcyclicGraph {

class DAGFunctions;

/// Derive from it for nodes with fields of their own.
class DAGNode : public GraphNode {
 public:
  explicit DAGNode(bool isSink = false) : GraphNode(isSink) {}
  std::string_view className() const noexcept override { return "LkRDirectedAcyclicGraph"; }

 private:
  friend class DAGFunctions;
  const DAGFunctions* graph_ = nullptr;
  std::string kind_;
  bool hadSuccessor_ = false;
};
using DAGRef = NodeRef<DAGNode>;

struct Options {
  /// How messages name a node.
  std::function<std::string(const DAGNode&)> nodeName;
  /// Called once for a node, just before it gets its first successor.
  std::function<void(DAGNode&)> gainedFirstSuccessor;
  /// Called with the successor after each link that is removed.
  std::function<void(DAGNode&)> lostSuccessor;
};

class DAGFunctions {
 public:
  explicit DAGFunctions(Options options) : options_(std::move(options)) {}
  DAGFunctions(const DAGFunctions&) = delete;

  DAGRef allocNode(bool isSink = false) const { return make<DAGNode>(isSink); }
  /// Makes a fresh node one of this graph, behind its predecessors.
  DAGRef initNode(DAGRef node, std::string kind, std::initializer_list<DAGRef> predecessors = {},
                  bool isBase = false);
  bool isNode(const Value& value) const noexcept;
  /// Gives the node; raises an Error for anything else, which names the context.
  DAGNode& assertNode(const DAGRef& node, const char* context) const;

  /// Raises the Error "Cannot add cyclic link" for a link that would close a cycle.
  void addLink(const DAGRef& predecessor, const DAGRef& successor);
  void removeLink(const DAGRef& predecessor, const DAGRef& successor);
  void disconnectNodeAndMarkAsDone(const DAGRef& node);
  void markNodeAsBase(const DAGRef& node);

  std::vector<DAGRef> iterSuccessors(const DAGRef& node) const;
  bool nodeHasPredecessor(const DAGRef& node) const;
  bool nodeIsBase(const DAGRef& node) const;
  bool nodeIsDone(const DAGRef& node) const;
  int getNodeDepth(const DAGRef& node) const;
  const std::string& getNodeKind(const DAGRef& node) const;

  /// Raise an Error unless every node behind this one is deep enough, and unless the node's
  /// successors are exactly the expected ones.
  void checkDepths(const DAGRef& node) const;
  void checkSuccessors(const DAGRef& node, const std::vector<DAGRef>& expected) const;

 private:
  std::string nameOf(const DAGNode& node) const;
  void link(DAGNode& predecessor, DAGNode& successor);
  void unlink(DAGNode& predecessor, DAGNode& successor);

  NodeGraph& links_ = NodeGraph::current();
  const Options options_;
};

inline DAGFunctions makeDAGFunctions(Options options = {}) {
  return DAGFunctions(std::move(options));
}

}  // namespace talvo::LkRDirectedAcyclicGraph
