#pragma once

// The graph of reactive nodes: the links between them, their depths, and which nodes are still in
// use. Each thread has one graph. It doesn't know the values that nodes send.
//
// A link leads from a predecessor to a successor, which receives what the predecessor sends:
//
//   variable ──link──▶ map ──link──▶ sink, which calls a callback
//
// A node is in use if something outside the graph refers to it (a handle, a Ref or a value). A node
// that is in use also keeps these nodes in use, and they keep others, and so on:
// - its predecessors: a sink keeps its map, and the map its variable;
// - its successors that are sinks or lead to one: the variable keeps the map, and the map the sink,
//   so that the callback is called although nobody has a handle of the sink;
// - the nodes of which it has a handle in its callable, its value or its members (HandleHolder.h).
// Nodes that only keep one another aren't in use.
//
// When something stops keeping a node, the graph checks the node during the thread's next
// housekeeping. Nodes that are no longer in use are destroyed together, without being closed. Until
// then, a weak reference can still revive them.

#include <cassert>

#include "core/Call.h"
#include "core/HxCloseSupport.h"
#include "core/Universe.h"
#include "reactive/HandleHolder.h"

namespace talvo {

class NodeGraph;

/// Base class of all nodes, with what the graph has to know of them.
class GraphNode : public Closeable {
 public:
  /// Like `Closeable::addCloseAction`. This node is the holder of the handles that the action has
  /// captured.
  template <std::invocable F>
  void addCloseAction(F action) {
    std::function<void()> stored;
    {
      HandleHolder::Scope scope(handleHolder_);
      stored = std::move(action);
    }
    Closeable::addCloseAction(std::move(stored));  // may destroy the action, and with it this node
  }

 protected:
  /// A sink is a node with an effect outside the graph, such as calling a callback.
  explicit GraphNode(bool isSink = false);
  ~GraphNode() override = default;

  /// Called when the graph destroys the node: release every callable, value and handle.
  virtual void dissolve() noexcept { releaseWithoutClosing(); }
  void unreferenced() noexcept override;
  bool isGraphNode() const noexcept final { return true; }
  /// Whether something that the graph can't see keeps this node alive. Only called for nodes that
  /// have called `mayBeHeldElsewhere`.
  virtual bool isHeldElsewhere() const noexcept { return false; }
  void mayBeHeldElsewhere() noexcept { mayBeHeldElsewhere_ = true; }

  /// The holder of handles that are members of this node.
  HandleHolder& handleHolder() noexcept { return handleHolder_; }

 private:
  friend class NodeGraph;
  friend class NodeHandle;

  /// A link between two nodes. It is an element of two lists: the predecessor's list of successors,
  /// and the successor's list of predecessors.
  struct Link {
    GraphNode* predecessor = nullptr;
    Link* before[2] = {};
    Link* behind[2] = {};
    GraphNode* successor = nullptr;
    uint64_t madeAt = 0;
  };
  template <int which>
  struct Links {
    struct Iterator {
      Link& operator*() const noexcept { return *link; }
      void operator++() noexcept { link = link->behind[which]; }
      bool operator!=(const Iterator& other) const noexcept { return link != other.link; }
      Link* link;
    };
    Iterator begin() const noexcept { return {first}; }
    Iterator end() const noexcept { return {nullptr}; }
    void append(Link& link) noexcept {
      link.before[which] = last;
      (last ? last->behind[which] : first) = &link;
      last = &link;
    }
    void remove(Link& link) noexcept {
      Link *before = link.before[which], *behind = link.behind[which];
      assert((before ? before->behind[which] : first) == &link);
      assert((behind ? behind->before[which] : last) == &link);
      (before ? before->behind[which] : first) = behind;
      (behind ? behind->before[which] : last) = before;
    }
    Link* first = nullptr;
    Link* last = nullptr;
  };

  enum class Life : uint8_t { alive, suspect, goingDown, outlived };

  void removeHolder(const HandleHolder& holder) noexcept;
  bool isStrong() const noexcept { return isSink_ || strongSuccessors_ > 0; }

  NodeGraph& graph_;
  HandleHolder handleHolder_;
  std::vector<const HandleHolder*> holders_;  // one for each handle of this node that has a holder
  uint64_t seen_ = 0;  // last search that saw it, or round that found it in use
  Life life_ = Life::alive;
  const bool isSink_;
  bool mayBeHeldElsewhere_ = false;
  uint32_t strongSuccessors_ = 0;  // number of links to sinks, or to nodes that lead to one
  Links<1> predecessors_;
  // The members below are needed for every value that is sent. Keep them together, next to the
  // first members of derived classes.
  Link ownLink_;  // for the first predecessor, since most nodes have only one
  Links<0> successors_;
  int32_t depth_ = 1;
};

class NodeGraph final : public ModuleState {
 public:
  static constexpr int kDone = -1;
  static constexpr int kBase = 0;

  explicit NodeGraph(Universe& universe);
  static NodeGraph& current() { return Universe::current().state<NodeGraph>(); }

  // Depths. Every node has a greater depth than its predecessors, so that a value reaches the nodes
  // in the right order. A node that is done, because it has ended or was closed, has no links. A
  // base node stays outside this order.

  static int depth(const GraphNode& node) noexcept { return node.depth_; }
  static bool isDone(const GraphNode& node) noexcept { return node.depth_ == kDone; }
  static void setBase(GraphNode& node) noexcept { node.depth_ = kBase; }

  /// Gives the successor, and all nodes after it, a greater depth than the predecessor. Raises the
  /// Error "Cannot add cyclic link" if the successor leads back to the predecessor.
  void deepen(GraphNode& predecessor, GraphNode& successor);

  // Links. Two nodes can have several links between them.

  /// Links two nodes. The successor must already have a greater depth.
  void link(GraphNode& predecessor, GraphNode& successor);
  /// Removes one link between the two nodes. Returns false if there is none.
  bool unlink(GraphNode& predecessor, GraphNode& successor);
  /// Removes all links of the node and marks it as done.
  void disconnect(GraphNode& node);

  static bool hasPredecessor(const GraphNode& node) noexcept { return node.predecessors_.first; }
  static bool hasSuccessor(const GraphNode& node) noexcept { return node.successors_.first; }
  static std::vector<GraphNode*> predecessors(const GraphNode& node);
  static std::vector<GraphNode*> successors(const GraphNode& node);

  /// Iterates over a node's successors, even while links are added and removed. Leaves out links
  /// that were added after `moment`.
  class Successors {
   public:
    Successors(NodeGraph& graph, const GraphNode& node, uint64_t moment) noexcept
        : graph_(graph), outer_(graph.walking_), next_(node.successors_.first), moment_(moment) {
      graph.walking_ = this;
    }
    ~Successors() { graph_.walking_ = outer_; }
    Successors(const Successors&) = delete;

    GraphNode* next() noexcept {
      while (GraphNode::Link* link = next_) {
        next_ = link->behind[0];
        if (link->madeAt <= moment_) return link->successor;
      }
      return nullptr;
    }

   private:
    friend class NodeGraph;
    NodeGraph& graph_;
    Successors* outer_;
    GraphNode::Link* next_;
    uint64_t moment_;
  };
  /// Counts up as values are sent. Each new link stores the current number.
  uint64_t moment = 1;

  // Which nodes are in use.

  /// While this object exists, no node is destroyed.
  class Busy {
   public:
    explicit Busy(NodeGraph& graph) noexcept : graph_(graph) { ++graph_.busy_; }
    ~Busy() { --graph_.busy_; }
    Busy(const Busy&) = delete;

   private:
    NodeGraph& graph_;
  };
  /// Releases one counted reference to the node, and makes the holder keep the node alive instead.
  static void convertToHeld(GraphNode& node, const HandleHolder& holder);
  /// Adds a counted reference to the node, and makes the holder stop keeping the node alive.
  static void convertToCounted(GraphNode& node, const HandleHolder& holder) noexcept;

  /// Makes the holder keep the node alive, without a counted reference.
  static void addHolder(GraphNode& node, const HandleHolder& holder) {
    node.holders_.push_back(&holder);
  }
  [[gnu::noinline]] static void removeHolder(GraphNode& node, const HandleHolder& holder) noexcept;
  static size_t countHolders(const GraphNode& node) noexcept { return node.holders_.size(); }
  /// Makes the next housekeeping check whether the node is still in use.
  void checkAgainLater(GraphNode& node) { toCheckAgain_.emplace_back(&node); }

  /// Destroys the nodes that are no longer in use.
  void destroyUnused();

 private:
  friend class GraphNode;
  friend class HandleHolder::Scope;
  friend class NodeHandle;
  using Link = GraphNode::Link;

  void remove(Link& link) noexcept;
  void strengthen(GraphNode& node);
  void weaken(GraphNode& node);
  void suspect(GraphNode& node) noexcept;
  template <class F>
  static bool isKeptAlive(const GraphNode& node, F keeps);
  bool isInUse(GraphNode& node, std::vector<GraphNode*>& unused);
  void destroyNodes(const std::vector<GraphNode*>& nodes) noexcept;

  Universe& universe_;
  HandleHolder* currentHolder_ = nullptr;
  Successors* walking_ = nullptr;
  int busy_ = 0;
  std::vector<GraphNode*> suspects_;
  std::vector<Weak<GraphNode>> toCheckAgain_;
  uint64_t searches_ = 0;
  uint64_t round_ = 0;
  // Reused to save allocations.
  std::vector<GraphNode*> work_;
  std::vector<size_t> reachedFrom_;
};

/// Base class of all handles.
class NodeHandle {
 protected:
  NodeHandle() noexcept = default;
  explicit NodeHandle(HandleHolder& holder) noexcept : holder_(&holder) {}
  explicit NodeHandle(GraphNode* node);
  NodeHandle(NodeHandle&& other) noexcept;
  ~NodeHandle() { release(); }
  /// Changes the node that the handle refers to. The handle's holder stays the same.
  void set(GraphNode* node);
  void hold(GraphNode* node);
  void release() noexcept;

  GraphNode* node_ = nullptr;
  HandleHolder* holder_ = nullptr;  // null if the handle keeps its node alive by itself
};

/// A reference that keeps a node alive. It may be empty.
template <class T>
class NodeRef : private NodeHandle {
 public:
  NodeRef() noexcept = default;
  NodeRef(std::nullptr_t) noexcept {}
  /// Makes an empty handle that is a member of a node. `holder` is that node's `handleHolder()`.
  explicit NodeRef(HandleHolder& holder) noexcept : NodeHandle(holder) {}
  explicit NodeRef(T* node) : NodeHandle(node) {}
  NodeRef(const NodeRef& other) : NodeHandle(other.get()) {}
  NodeRef(NodeRef&& other) noexcept : NodeHandle(std::move(other)) {}
  template <class U>
  requires std::convertible_to<U*, T*> NodeRef(const NodeRef<U>& other) : NodeHandle(other.get()) {}
  template <class U>
  requires std::convertible_to<U*, T*> NodeRef(const Ref<U>& node) : NodeHandle(node.get()) {}
  NodeRef& operator=(const NodeRef& other) {
    set(other.get());
    return *this;
  }

  T* get() const noexcept { return static_cast<T*>(node_); }
  T* operator->() const noexcept { return get(); }
  T& operator*() const noexcept { return *get(); }
  explicit operator bool() const noexcept { return node_ != nullptr; }
  operator Value() const noexcept { return Value(static_cast<const Object*>(node_)); }
  template <class U>
  bool operator==(const NodeRef<U>& other) const noexcept {
    return get() == other.get();
  }
};

template <class T>
struct Parameter<NodeRef<T>> {
  static constexpr std::string_view name = "node";
  static bool fits(const Value& value) { return value.as<T>() != nullptr; }
  static NodeRef<T> read(const Value& value) { return NodeRef<T>(value.as<T>()); }
};

}  // namespace talvo
