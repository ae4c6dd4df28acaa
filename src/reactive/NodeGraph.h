#pragma once

// The graph under reactive nodes: links from predecessors to successors, depths, and what keeps a
// node alive. There is one for each thread. It knows nothing of values.
//
// A node lives while something holds it from outside (a handle, a Ref, a value), or while another
// living node holds it:
// - each of its successors;
// - each of its predecessors, if it is a sink or lies on a path to one;
// - a node in whose callable or value a handle of it lies (see Holder.h).
//
// Nodes that lost a holder are looked at when the thread next sees to its house. Those that nothing
// holds any more are taken down together, without being closed; until then a weak reference revives
// them.

#include "core/Call.h"
#include "core/HxCloseSupport.h"
#include "core/Universe.h"
#include "reactive/Holder.h"

namespace talvo {

class NodeGraph;

class GraphNode : public Closeable {
 public:
  /// As `Closeable::addCloseAction`. Handles that the action captures belong to this node.
  template <std::invocable F>
  void addCloseAction(F action) {
    std::function<void()> stored;
    {
      Holder::Storing storing(holder_);
      stored = std::move(action);
    }
    Closeable::addCloseAction(std::move(stored));  // which may refuse it, and so bring it down
  }

 protected:
  /// A sink is a node whose effect lies outside the graph.
  explicit GraphNode(bool isSink = false);
  ~GraphNode() override = default;

  /// The node is being taken down: let go of every callable, value and handle.
  virtual void dissolve() noexcept { forgetCompanions(); }
  void unreferenced() noexcept override;
  bool isGraphNode() const noexcept final { return true; }
  /// Whether something outside the graph holds this, beside counted references. Only those are
  /// asked that `mayBeHeldElsewhere`.
  virtual bool isHeldElsewhere() const noexcept { return false; }
  void mayBeHeldElsewhere() noexcept { mayBeHeldElsewhere_ = true; }

  /// For handles that lie in this very node.
  Holder& holder() noexcept { return holder_; }

 private:
  friend class NodeGraph;
  friend class NodeHandle;

  /// A link is in two lists: that of its predecessor's successors, and the other way round.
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
      (before ? before->behind[which] : first) = behind;
      (behind ? behind->before[which] : last) = before;
    }
    Link* first = nullptr;
    Link* last = nullptr;
  };

  enum class Life : uint8_t { alive, suspect, goingDown, outlived };

  void removeHolder(const Holder& holder) noexcept;
  bool isStrong() const noexcept { return isSink_ || strongSuccessors_ > 0; }

  NodeGraph& graph_;
  Holder holder_;
  std::vector<const Holder*> holders_;  // one for each handle that lies in a node
  uint64_t seen_ = 0;                   // by which look, or in which round it was found alive
  Life life_ = Life::alive;
  const bool isSink_;
  bool mayBeHeldElsewhere_ = false;
  uint32_t strongSuccessors_ = 0;  // links to sinks, or to nodes on a path to one
  Links<1> predecessors_;
  // What every value on its way needs lies together, here and at the beginning of derived nodes.
  Link ownLink_;  // most nodes have one predecessor at most
  Links<0> successors_;
  int32_t depth_ = 1;
};

class NodeGraph final : public ModuleState {
 public:
  static constexpr int kDone = -1;
  static constexpr int kBase = 0;

  explicit NodeGraph(Universe& universe);
  static NodeGraph& current() { return Universe::current().state<NodeGraph>(); }

  // Depths. Every node lies deeper than its predecessors. A node that is done has no links. A base
  // node has no depth of its own: none is raised because of it.

  static int depth(const GraphNode& node) noexcept { return node.depth_; }
  static bool isDone(const GraphNode& node) noexcept { return node.depth_ == kDone; }
  static void setBase(GraphNode& node) noexcept { node.depth_ = kBase; }

  /// Makes the successor, and what lies behind it, deeper than the predecessor. Raises the Error
  /// "Cannot add cyclic link" if it leads back to the predecessor.
  void deepen(GraphNode& predecessor, GraphNode& successor);

  // Links. Two nodes may be linked more than once.

  /// For a successor that is deep enough.
  void link(GraphNode& predecessor, GraphNode& successor);
  /// Removes one link between the two; false if there is none.
  bool unlink(GraphNode& predecessor, GraphNode& successor);
  /// Removes all links of the node and marks it done.
  void disconnect(GraphNode& node);

  static bool hasPredecessor(const GraphNode& node) noexcept { return node.predecessors_.first; }
  static bool hasSuccessor(const GraphNode& node) noexcept { return node.successors_.first; }
  static std::vector<GraphNode*> predecessors(const GraphNode& node);
  static std::vector<GraphNode*> successors(const GraphNode& node);

  /// Goes through the successors while links come and go. Those linked after `moment` are left out.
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
  /// The moment that links made from now on bear; whoever walks moves it on.
  uint64_t moment = 1;

  // Life.

  /// Nothing is taken down while this exists.
  class Busy {
   public:
    explicit Busy(NodeGraph& graph) noexcept : graph_(graph) { ++graph_.busy_; }
    ~Busy() { --graph_.busy_; }
    Busy(const Busy&) = delete;

   private:
    NodeGraph& graph_;
  };
  /// Turns one counted reference to the node into one that belongs to the holder, and back.
  static void takeInside(GraphNode& node, const Holder& holder);
  static void takeOutside(GraphNode& node, const Holder& holder) noexcept;

  /// The holder holds the node, without a counted reference.
  static void addHolder(GraphNode& node, const Holder& holder) { node.holders_.push_back(&holder); }
  [[gnu::noinline]] static void removeHolder(GraphNode& node, const Holder& holder) noexcept;
  static size_t countHolders(const GraphNode& node) noexcept { return node.holders_.size(); }
  /// Looks at the node again when the thread next sees to its house.
  void doubt(GraphNode& node) { doubtful_.emplace_back(&node); }

  /// Takes down the nodes that nothing holds any more.
  void takeDownUnheld();

 private:
  friend class GraphNode;
  friend class Holder::Storing;
  friend class NodeHandle;
  using Link = GraphNode::Link;

  void remove(Link& link) noexcept;
  void strengthen(GraphNode& node);
  void weaken(GraphNode& node);
  void suspect(GraphNode& node) noexcept;
  bool isHeld(GraphNode& node, std::vector<GraphNode*>& unheld);
  void takeDown(const std::vector<GraphNode*>& nodes) noexcept;

  Universe& universe_;
  Holder* storing_ = nullptr;
  Successors* walking_ = nullptr;
  int busy_ = 0;
  std::vector<GraphNode*> suspects_;
  std::vector<Weak<GraphNode>> doubtful_;
  uint64_t looks_ = 0;
  uint64_t round_ = 0;
  // Kept for their memory.
  std::vector<GraphNode*> work_;
  std::vector<size_t> ways_;
};

/// What all handles have in common.
class NodeHandle {
 protected:
  NodeHandle() noexcept = default;
  explicit NodeHandle(Holder& holder) noexcept : holder_(&holder) {}
  explicit NodeHandle(GraphNode* node);
  NodeHandle(NodeHandle&& other) noexcept;
  ~NodeHandle() { release(); }
  /// Whatever it holds, a handle keeps its holder.
  void set(GraphNode* node);
  void hold(GraphNode* node);
  void release() noexcept;

  GraphNode* node_ = nullptr;
  Holder* holder_ = nullptr;  // null: from outside
};

/// Holds a node; may be empty.
template <class T>
class NodeRef : private NodeHandle {
 public:
  NodeRef() noexcept = default;
  NodeRef(std::nullptr_t) noexcept {}
  /// For handles that lie in a node.
  explicit NodeRef(Holder& holder) noexcept : NodeHandle(holder) {}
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
