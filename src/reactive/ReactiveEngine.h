#pragma once

// Sends values through the graph of reactive nodes. Only code that defines new kinds of nodes needs
// this file.
//
// Each input from outside (a post, a set or a close) starts a *cycle*. Values that nodes send are
// delivered to their successors in the order in which they were sent. A node that combines several
// inputs doesn't send when one of them arrives. It calls `schedule` instead, and runs after
// everything that was sent has been delivered and all scheduled nodes of lower depth have run. So
// it sees the final state of every input. A node can send only once in a cycle. If nodes have asked
// to end meanwhile, each end is sent in a cycle after this one. Then the next input is processed.
//
// A kind of node overrides `receive`, `receiveEnd` and `run`, and answers by calling `emit` or the
// functions below. An exception in these functions is printed to the console and sent on as an
// error. Nodes are created with `connect`:
//
//   return engine.connect(make<MapNode>(std::move(function)), &input);

#include <deque>
#include <span>
#include <unordered_map>

#include "reactive/LkReactive.h"

namespace talvo {

/// Some operators use one class template for their event and their behaviour. This tells which of
/// the two has the base class `Base`.
template <class Base>
inline constexpr bool kIsEvent = std::same_as<Base, Node>;

class ReactiveEngine final : public ModuleState {
 public:
  explicit ReactiveEngine(Universe& universe);
  static ReactiveEngine& current() { return Universe::current().state<ReactiveEngine>(); }
  void releaseObjects() override { running_.clear(); }

  // Inputs from outside. If another input is still being processed, they wait for their turn.

  void input(Node& node, Packed value);
  void inputEnd(Node& node);

  // For nodes, while they receive or run. `send` and `passOn` are always inlined, since every value
  // goes through them.

  /// Sends a value to the node's successors. Raises the Error "We can only send one value per node
  /// per cycle" if the node has already sent one.
  [[gnu::always_inline]] void send(Node& node, Packed value) {
    if (node.isDone()) return;
    if (node.sentAt_ >= cycle_) failSecondSend();
    node.sentAt_ = graph_.moment++;
    sent_.push_back({&node, std::move(value), false});
    if (node.debugHook_) callDebugHook(node);
  }
  /// Sends the value that the node is just receiving to its successors, unchanged. Raises the same
  /// Error as `send`.
  [[gnu::always_inline]] void passOn(Node& node, const Packed& value) {
    if (NodeGraph::hasSuccessor(node) || node.debugHook_) return sendOn(node, value);
    // A successor that is linked to the node later in this cycle gets the value from where the node
    // got it.
    if (node.sentAt_ >= cycle_) failSecondSend();
    node.sentAt_ = receiving_;
  }
  /// Sends the result of a function that was called with the value that arrived.
  template <class N>
  void react(N& node, Reaction reaction, const Packed& arrived) {
    switch (reaction.kind) {
      case Reaction::Kind::value:
      case Reaction::Kind::notCalled:
        return node.N::emit(std::move(reaction.value));
      case Reaction::Kind::same:
        return node.N::emit(arrived);
      case Reaction::Kind::skip:
        return;
      case Reaction::Kind::done:
        return end(node);
    }
  }
  /// Ends the node and tells its successors. If the node has already sent something in this cycle,
  /// it ends after the cycle.
  void end(Node& node);
  /// Ends the node after everything that is being sent now has been processed.
  void endLater(Node& node) { ending_.push_back(&node); }
  /// Calls the node's `run` later in this cycle, when all its inputs have their final state.
  void schedule(Node& node);

  using Nodes = std::span<Node* const>;
  /// Links a new node to its predecessors, and delivers to it what these have already sent in this
  /// cycle.
  template <class N>
  NodeRef<N> connect(const Ref<N>& node, Nodes predecessors) {
    connectNode(*node, predecessors, true);
    return node;
  }
  template <class N>
  NodeRef<N> connect(const Ref<N>& node, Node* predecessor) {
    return connect(node, Nodes(&predecessor, 1));
  }
  /// Links a new node to its predecessors. Unlike `connect`, it doesn't deliver the values that
  /// these have already sent in this cycle. For a behaviour whose initial value was computed from
  /// the current values of its predecessors.
  template <class N>
  NodeRef<N> connectUpToDate(const Ref<N>& node, Nodes predecessors) {
    connectNode(*node, predecessors, false);
    return node;
  }
  template <class N>
  NodeRef<N> connectUpToDate(const Ref<N>& node, Node* predecessor) {
    return connectUpToDate(node, Nodes(&predecessor, 1));
  }
  /// Marks a new node as ended.
  template <class N>
  NodeRef<N> ended(const Ref<N>& node) {
    graph_.disconnect(*node);
    return node;
  }
  void addLink(Node& predecessor, Node& successor);
  void removeLink(Node& predecessor, Node& successor) { graph_.unlink(predecessor, successor); }

  /// Destroys a function that may be running now, as soon as that is safe.
  void discard(NodeFunction function);
  /// Keeps the node alive until it ends.
  void keepUntilDone(Node& node);

 private:
  struct Delivery {
    Node* node;
    Packed value;
    bool isEnd;  // then `node` receives the end; otherwise its successors receive the value
  };
  struct Input {
    Node* node;
    Packed value;
    bool isEnd;
  };

  void connectNode(Node& node, Nodes predecessors, bool catchesUp);
  void catchUp(Node& node, Node& predecessor);
  void applyInput(Node& node, const Packed* value);  // null for the end
  template <class F>
  void process(F first);
  void propagate();
  void deliver();
  void deliverEnd(Node& node);
  void runNext();
  void flushEnding();
  void callDebugHook(Node& node);
  static void sendOn(Node& node, const Packed& value);
  [[noreturn]] static void failSecondSend();
  void fail(const char* what, Node& node, const Packed* value) noexcept;
  void printError(const char* what, const Node& node, const Packed* value,
                  const std::string& message) const;

  Universe& universe_;
  NodeGraph& graph_;
  bool busy_ = false;
  std::deque<Input> inputs_;

  // What was sent in this cycle. The first element was sent at the moment `cycle_`, and
  // `graph_.moment` goes up by one with each.
  std::vector<Delivery> sent_;
  size_t delivered_ = 0;
  uint64_t cycle_;
  uint64_t receiving_ = 0;  // the moment at which the value being received was sent

  struct Scheduled {
    int depth;
    Node* node;
    bool operator<(const Scheduled& other) const noexcept { return depth > other.depth; }
  };
  std::vector<Scheduled> scheduled_;  // a heap, the lowest depth first
  std::vector<Node*> ending_;
  std::vector<NodeFunction> discarded_;
  std::unordered_map<Node*, Event> running_;
};

void Node::receive(const Packed& value, Node&) { engine_.passOn(*this, value); }

void Node::emit(Packed value) { engine_.send(*this, std::move(value)); }

void BehaviorNode::receive(const Packed& value, Node&) { BehaviorNode::emit(value); }

void BehaviorNode::emit(Packed value) {
  if (value == current_.peek()) return;
  current_.set(value);
  engine_.send(*this, std::move(value));
}

}  // namespace talvo
