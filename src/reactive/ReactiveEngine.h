#pragma once

// How values move through the graph of reactive nodes; for those who define kinds of nodes.
//
// An input from outside (a post, a set, a close) starts a *cycle*. What a node sends goes to its
// successors in the order of sending. A node that combines several inputs doesn't send when one of
// them arrives, but has itself scheduled: it runs when all that was sent has arrived and all
// scheduled nodes above it have run, so it sees every input settled. A node sends once in a cycle
// at most. Ends that nodes asked for meanwhile are sent in cycles of their own; then the next input
// is taken.
//
// A kind of node overrides `receive`, `receiveEnd` and `run`, and answers by calling `emit` or the
// functions below. Whatever it throws is shown on the console and sent on as an error. It is made
// with `connect`:
//
//   return engine.connect(make<MapNode>(std::move(function)), &input);

#include <deque>
#include <span>
#include <unordered_map>

#include "reactive/LkReactive.h"

namespace talvo {

/// For an operator that has one class for both its forms: which of them derives from this base.
template <class Base>
inline constexpr bool kIsEvent = std::same_as<Base, Node>;

class ReactiveEngine final : public ModuleState {
 public:
  explicit ReactiveEngine(Universe& universe);
  static ReactiveEngine& current() { return Universe::current().state<ReactiveEngine>(); }
  void letGo() override { running_.clear(); }

  // From outside. These wait for their turn while another input is on its way.

  void input(Node& node, Packed value);
  void inputEnd(Node& node);

  // From nodes, while they receive or run. Every value goes through the first two, so these are
  // always inlined.

  /// Raises the Error "We can only send one value per node per cycle" at the second one.
  [[gnu::always_inline]] void send(Node& node, Packed value) {
    if (node.isDone()) return;
    if (node.sentAt_ >= cycle_) failSecondSend();
    node.sentAt_ = graph_.moment++;
    sent_.push_back({&node, std::move(value), false});
    if (node.debugHook_) tellHook(node);
  }
  /// As `send`, for the very value that the node is receiving.
  [[gnu::always_inline]] void passOn(Node& node, const Packed& value) {
    if (NodeGraph::hasSuccessor(node) || node.debugHook_) return sendOn(node, value);
    // Whoever links to the node later in this cycle finds the value where the node got it from.
    if (node.sentAt_ >= cycle_) failSecondSend();
    node.sentAt_ = receiving_;
  }
  /// Sends what a function made of the value that arrived.
  template <class N>
  void react(N& node, Reaction reaction, const Packed& arrived) {
    switch (reaction.kind) {
      case Reaction::Kind::value:
      case Reaction::Kind::untaken:
        return node.N::emit(std::move(reaction.value));
      case Reaction::Kind::same:
        return node.N::emit(arrived);
      case Reaction::Kind::skip:
        return;
      case Reaction::Kind::done:
        return end(node);
    }
  }
  /// Sends the end; the node is done.
  void end(Node& node);
  /// Ends the node as soon as all that is being sent now has settled.
  void endLater(Node& node) { ending_.push_back(&node); }
  void schedule(Node& node);

  using Nodes = std::span<Node* const>;
  /// Puts a new node behind its predecessors, and hands it what they sent in this cycle.
  template <class N>
  NodeRef<N> connect(const Ref<N>& node, Nodes predecessors) {
    connectNode(*node, predecessors, true);
    return node;
  }
  template <class N>
  NodeRef<N> connect(const Ref<N>& node, Node* predecessor) {
    return connect(node, Nodes(&predecessor, 1));
  }
  /// The same for a behaviour that starts from the current values of its predecessors: what they
  /// sent is in them.
  template <class N>
  NodeRef<N> connectUpToDate(const Ref<N>& node, Nodes predecessors) {
    connectNode(*node, predecessors, false);
    return node;
  }
  template <class N>
  NodeRef<N> connectUpToDate(const Ref<N>& node, Node* predecessor) {
    return connectUpToDate(node, Nodes(&predecessor, 1));
  }
  /// A node that has ended from the start.
  template <class N>
  NodeRef<N> ended(const Ref<N>& node) {
    graph_.disconnect(*node);
    return node;
  }
  void addLink(Node& predecessor, Node& successor);
  void removeLink(Node& predecessor, Node& successor) { graph_.unlink(predecessor, successor); }

  /// Drops a function that may be running right now.
  void discard(NodeFunction function);
  void keepUntilDone(Node& node);

 private:
  struct Delivery {
    Node* node;
    Packed value;
    bool isEnd;  // then for this very node; else for the node's successors
  };
  struct Input {
    Node* node;
    Packed value;
    bool isEnd;
  };

  void connectNode(Node& node, Nodes predecessors, bool catchesUp);
  void catchUp(Node& node, Node& predecessor);
  void take(Node& node, const Packed* value);  // null: the end
  template <class F>
  void process(F first);
  void propagate();
  void deliver();
  void deliverEnd(Node& node);
  void runNext();
  void flushEnding();
  void tellHook(Node& node);
  static void sendOn(Node& node, const Packed& value);
  [[noreturn]] static void failSecondSend();
  void fail(const char* what, Node& node, const Packed* value) noexcept;
  void tell(const char* what, const Node& node, const Packed* value,
            const std::string& message) const;

  Universe& universe_;
  NodeGraph& graph_;
  bool busy_ = false;
  std::deque<Input> inputs_;

  // What was sent in this cycle. `graph_.moment` counts on with it, from `cycle_`.
  std::vector<Delivery> sent_;
  size_t delivered_ = 0;
  uint64_t cycle_;
  uint64_t receiving_ = 0;  // the moment of what is being received

  struct Scheduled {
    int depth;
    Node* node;
    bool operator<(const Scheduled& other) const noexcept { return depth > other.depth; }
  };
  std::vector<Scheduled> scheduled_;  // a heap, the shallowest first
  std::vector<Node*> ending_;
  std::vector<NodeFunction> discarded_;
  std::unordered_map<Node*, Event> running_;
};

void Node::receive(const Packed& value, Node&) { engine_.passOn(*this, value); }

void Node::emit(Packed value) { engine_.send(*this, std::move(value)); }

void BehaviorNode::receive(const Packed& value, Node&) { BehaviorNode::emit(value); }

void BehaviorNode::emit(Packed value) {
  if (value == current_.look()) return;
  current_.set(value);
  engine_.send(*this, std::move(value));
}

}  // namespace talvo
