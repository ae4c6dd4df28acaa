#pragma once

// The node graph of the reactive engine as a separate tool, for graphs whose nodes have no values.
//
//   auto graph = LkRDirectedAcyclicGraph::makeDAGFunctions();
//   auto album = graph.initNode(graph.allocNode(), "album");
//   auto photo = graph.initNode(graph.allocNode(), "photo", {album});
//
// Links, depths and lifetimes of nodes are as in reactive/NodeGraph.h. In addition there are base
// nodes. Their depth is always 0, so a cycle through a base node is allowed. Each graph has its own
// nodes, and has to outlive them. Its functions raise an Error for nodes of other graphs.

#include <functional>
#include <initializer_list>

#include "reactive/NodeGraph.h"

namespace talvo::LkRDirectedAcyclicGraph {

class DAGFunctions;

/// A node of a graph. Derive from this class to add fields.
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
  /// Returns the node's name for error messages.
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
  /// Adds a new node to this graph, links it to its predecessors, and returns it. `kind` is any
  /// text, which `getNodeKind` returns later. Empty references among the predecessors are left out.
  /// Raises an Error if the node is already in a graph.
  DAGRef initNode(DAGRef node, std::string kind, std::initializer_list<DAGRef> predecessors = {},
                  bool isBase = false);
  bool isNode(const Value& value) const noexcept;
  /// Returns the node. Raises an Error that contains `context`, if there is one, if this is null or
  /// not a node of this graph.
  DAGNode& assertNode(const DAGRef& node, const char* context = nullptr) const;

  /// Links two nodes, unless they are linked already or the predecessor is done. Raises an Error if
  /// the successor is done, or if the link would close a cycle.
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

  // Checks for tests.

  /// Raises an Error if a node that can be reached from this one has a depth that is too small.
  void checkDepths(const DAGRef& node) const;
  /// Raises an Error unless the node has exactly the expected successors.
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
