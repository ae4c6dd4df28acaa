#pragma once

// The graph under reactive nodes: links from predecessors to successors, depths, and what keeps a
// node alive. There is one for each thread. It knows nothing of values.
//
// Every node lies deeper than its predecessors; a link that would close a cycle is refused. A node
// that is done has no links.
//
// A node lives while something holds it from outside (a handle, a Ref, a value), or while another
// living node holds it:
// - each of its successors;
// - each of its predecessors, if it is a sink or lies on a path to one;
// - a node in whose callable or value a handle of it lies (see Holder.h).
// Nodes that lost a holder are looked at when the thread next sees to its house. Those that nothing
// holds any more are taken down together, without being closed. Until then a weak reference revives
// them.

#include "core/Call.h"
#include "core/HxCloseSupport.h"
#include "reactive/Holder.h"

namespace talvo {

class NodeGraph;

class GraphNode : public Closeable {
 public:
  bool hasPredecessor() const noexcept { return predecessors_ != nullptr; }

 protected:
  explicit GraphNode(bool isSink = false);
  ~GraphNode() override;

  /// The node is taken down: let go of every callable and value.
  virtual void letGo() noexcept {}
  void unreferenced() noexcept override;

 private:
  friend class NodeGraph;
  friend class NodeHandle;

  struct Link {
    GraphNode* predecessor = nullptr;
    GraphNode* successor = nullptr;
    Link* before = nullptr;  // among the predecessor's links to successors
    Link* behind = nullptr;
    Link* nextPredecessor = nullptr;  // among the successor's links to predecessors
    uint64_t madeAt = 0;
  };
  enum class Life : uint8_t { alive, suspect, goingDown, outlived };

  NodeGraph& graph_;
  Link firstLink_;  // most nodes have one predecessor
  Link* predecessors_ = nullptr;
  Link* firstSuccessor_ = nullptr;
  Link* lastSuccessor_ = nullptr;
  std::vector<const Holder*> holders_;
  int32_t depth_ = 1;
  uint32_t strongSuccessors_ = 0;  // successors that are sinks or lie on a path to one
  uint32_t visited_ = 0;
  uint32_t foundAlive_ = 0;
  Life life_ = Life::alive;
  const bool isSink_;
};

/// What all handles have in common.
class NodeHandle {
 protected:
  NodeHandle() noexcept = default;
  explicit NodeHandle(GraphNode* node);
  NodeHandle(NodeHandle&& other);
  ~NodeHandle() { release(); }
  /// The handle stays with its own holder.
  void set(GraphNode* node);
  void release() noexcept;

  GraphNode* node_ = nullptr;
  Holder* holder_ = nullptr;
};

/// Holds a node. May be empty.
template <class T>
class NodeRef : private NodeHandle {
 public:
  NodeRef() noexcept = default;
  NodeRef(std::nullptr_t) noexcept {}
  explicit NodeRef(T* node) : NodeHandle(node) {}
  template <class U>
  requires std::convertible_to<U*, T*> NodeRef(const Ref<U>& node) : NodeHandle(node.get()) {}
  NodeRef(const NodeRef& other) : NodeHandle(other.get()) {}
  NodeRef(NodeRef&& other) : NodeHandle(std::move(other)) {}
  template <class U>
  requires std::convertible_to<U*, T*> NodeRef(const NodeRef<U>& other) : NodeHandle(other.get()) {}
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
