#include "reactive/ReactiveEngine.h"

#include <algorithm>

#include "core/HxDebugTraceback.h"
#include "core/LkCancelErrors.h"

namespace talvo {

ReactiveEngine::ReactiveEngine(Universe& universe)
    : universe_(universe), graph_(universe.state<NodeGraph>()), cycle_(graph_.moment) {}

// Inputs.

/// Calls `first` and processes everything that follows from it. If that is already happening, only
/// calls `first`.
template <class F>
void ReactiveEngine::process(F first) {
  if (busy_) return first();
  NodeGraph::Busy busy(graph_);
  busy_ = true;
  first();
  propagate();
  while (!inputs_.empty() || !discarded_.empty()) {
    std::exchange(discarded_, {}).clear();  // destructors may add new inputs
    if (inputs_.empty()) continue;
    const Input input = std::move(inputs_.front());
    inputs_.pop_front();
    applyInput(*input.node, input.isEnd ? nullptr : &input.value);
    propagate();
  }
  busy_ = false;
}

void ReactiveEngine::input(Node& node, Packed value) {
  if (busy_) {
    inputs_.push_back({&node, std::move(value), false});
  } else {
    process([&] { applyInput(node, &value); });
  }
}

void ReactiveEngine::inputEnd(Node& node) {
  if (busy_) {
    inputs_.push_back({&node, {}, true});
  } else {
    process([&] { applyInput(node, nullptr); });
  }
}

void ReactiveEngine::applyInput(Node& node, const Packed* value) {
  try {
    if (value) {
      send(node, *value);
    } else {
      end(node);
    }
  } catch (...) {
    fail("Delivery failed for node: ", node, value);
  }
}

// Cycles.

void ReactiveEngine::propagate() {
  for (;;) {
    deliver();
    while (!scheduled_.empty()) {
      runNext();
      deliver();
    }
    cycle_ = graph_.moment;
    delivered_ = 0;
    sent_.clear();  // last, since destructors may link nodes to those that have sent these values
    if (ending_.empty()) return;
    flushEnding();
  }
}

void ReactiveEngine::deliver() {
  while (delivered_ < sent_.size()) {
    receiving_ = cycle_ + delivered_;
    const Delivery delivery = sent_[delivered_++];
    if (delivery.isEnd) {
      deliverEnd(*delivery.node);
      continue;
    }
    NodeGraph::Successors successors(graph_, *delivery.node, receiving_);
    for (bool goesOn = true; goesOn;) {
      Node* receiver = nullptr;
      try {
        while ((receiver = static_cast<Node*>(successors.next())))
          receiver->receive(delivery.value, *delivery.node);
        goesOn = false;
      } catch (...) {
        fail("Delivery failed for node: ", *receiver, &delivery.value);
      }
    }
  }
}

void ReactiveEngine::deliverEnd(Node& node) {
  if (node.isDone()) return;
  try {
    node.receiveEnd();
  } catch (...) {
    fail("Delivery failed for node: ", node, nullptr);
  }
}

void ReactiveEngine::schedule(Node& node) {
  if (std::exchange(node.isScheduled_, true)) return;
  scheduled_.push_back({NodeGraph::depth(node), &node});
  std::push_heap(scheduled_.begin(), scheduled_.end());
}

/// Runs the scheduled node with the lowest depth.
void ReactiveEngine::runNext() {
  std::pop_heap(scheduled_.begin(), scheduled_.end());
  auto [depth, node] = scheduled_.back();
  scheduled_.pop_back();
  node->isScheduled_ = false;
  if (node->isDone()) return;
  if (NodeGraph::depth(*node) > depth) return schedule(*node);  // it got new links meanwhile
  try {
    node->run();
  } catch (...) {
    fail("Run failed for node: ", *node, nullptr);
  }
}

void ReactiveEngine::flushEnding() {
  for (Node* node : std::exchange(ending_, {})) {
    try {
      end(*node);
    } catch (...) {
      fail("Delayed send failed for node: ", *node, nullptr);
    }
  }
}

// Sending.

/// A separate function, to keep the code for sinks short.
void ReactiveEngine::sendOn(Node& node, const Packed& value) { node.Node::emit(value); }

void ReactiveEngine::callDebugHook(Node& node) {
  const Packed sent = sent_.back().value;
  (*node.debugHook_)(&sent);
}

void ReactiveEngine::failSecondSend() {
  throw Error("We can only send one value per node per cycle");
}

void ReactiveEngine::end(Node& node) {
  if (node.isDone()) return;
  if (node.sentAt_ >= cycle_) return endLater(node);
  for (GraphNode* successor : NodeGraph::successors(node)) {
    sent_.push_back({static_cast<Node*>(successor), {}, true});
    ++graph_.moment;
  }
  graph_.disconnect(node);
  node.onEnd();
  if (node.closesWhenDone_) node.close();
  if (node.runsUntilDone_) {
    node.close();
    running_.erase(&node);
  }
  if (node.debugHook_) (*node.debugHook_)(nullptr);
}

/// Prints the exception that is being handled to the console, and sends it as the node's error.
void ReactiveEngine::fail(const char* what, Node& node, const Packed* value) noexcept {
  const std::string message = currentErrorMessage();
  if (!LkCancelErrors::isCancelError()) printError(what, node, value, message);
  try {
    if (!node.isDone()) node.emit(Packed::error(message));
  } catch (...) {
    // The node has already sent something in this cycle, so the error can't be sent.
  }
}

void ReactiveEngine::printError(const char* what, const Node& node, const Packed* value,
                                const std::string& message) const {
  Process& process = universe_.process();
  std::string text = what + node.toText() + (value ? " " + value->toText() : "") + " " + message +
                     "\nin event processor " + universe_.name();
  // The first stack trace of a process takes noticeable time, so outside debugging there is none.
  if (process.debug())
    text += "\n\nvia " + HxDebugTraceback::traceback().toText({"ReactiveEngine", "LkReactive"}) +
            "\n\n";
  process.print(text);
}

// Links.

void ReactiveEngine::addLink(Node& predecessor, Node& successor) {
  if (predecessor.hasBeenOrWillBeClosed())
    throw Error("addLink: predecessor should not have been closed");
  if (successor.hasBeenOrWillBeClosed())
    throw Error("addLink: successor should not have been closed");
  if (successor.isDone()) throw Error("addLink: successor should not be done");
  if (!predecessor.isDone()) {
    graph_.deepen(predecessor, successor);
    graph_.link(predecessor, successor);
  }
  catchUp(successor, predecessor);
}

void ReactiveEngine::connectNode(Node& node, Nodes predecessors, bool catchesUp) {
  for (Node* predecessor : predecessors) {
    if (predecessor->isDone()) continue;
    if (predecessor->hasBeenOrWillBeClosed())
      throw Error("addLink: predecessor should not have been closed");
    graph_.deepen(*predecessor, node);
    graph_.link(*predecessor, node);
  }
  for (Node* predecessor : predecessors)
    if (catchesUp || predecessor->isDone()) catchUp(node, *predecessor);
}

void ReactiveEngine::catchUp(Node& node, Node& predecessor) {
  if (predecessor.isDone()) {
    process([&] { deliverEnd(node); });
  } else if (predecessor.sentAt_ >= cycle_) {
    const Packed value = sent_[predecessor.sentAt_ - cycle_].value;
    const uint64_t receiving = std::exchange(receiving_, predecessor.sentAt_);
    try {
      node.receive(value, predecessor);
    } catch (...) {
      fail("Delivery failed for node: ", node, &value);
    }
    receiving_ = receiving;
  }
}

void ReactiveEngine::discard(NodeFunction function) {
  if (busy_ && function) discarded_.push_back(std::move(function));
}

void ReactiveEngine::keepUntilDone(Node& node) {
  node.runsUntilDone_ = true;
  running_.emplace(&node, Event(&node));
}

}  // namespace talvo
