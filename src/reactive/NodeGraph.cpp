#include "reactive/NodeGraph.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

// Holders and handles.

void Holder::setKeeper(const Object* keeper) { keeper_ = Weak<const Object>(keeper); }

const GraphNode* Holder::keeper() const noexcept {
  return around_ ? around_ : dynamic_cast<const GraphNode*>(keeper_.get());
}

Holder::Storing::Storing(Holder& holder) noexcept
    : previous_(std::exchange(NodeGraph::current().storing_, &holder)) {}

Holder::Storing::~Storing() { NodeGraph::current().storing_ = previous_; }

NodeHandle::NodeHandle(GraphNode* node)
    : holder_(node ? node->graph_.storing_ : NodeGraph::current().storing_) {
  hold(node);
}

NodeHandle::NodeHandle(NodeHandle&& other) noexcept
    : holder_(other.node_ ? other.node_->graph_.storing_ : NodeGraph::current().storing_) {
  if (!holder_ && !other.holder_) {
    node_ = std::exchange(other.node_, nullptr);
  } else {
    hold(other.node_);
    other.release();
    other.node_ = nullptr;
  }
}

void NodeHandle::hold(GraphNode* node) {
  node_ = node;
  if (!node) return;
  if (holder_) {
    node->holders_.push_back(holder_);
  } else {
    node->retain();
  }
}

void NodeHandle::release() noexcept {
  if (!node_) return;
  if (!holder_) return node_->release();
  NodeGraph::removeHolder(*node_, *holder_);
}

void NodeHandle::set(GraphNode* node) {
  NodeHandle previous;
  previous.node_ = node_;
  previous.holder_ = holder_;
  hold(node);
}

// Nodes.

GraphNode::GraphNode(bool isSink) : graph_(NodeGraph::current()), isSink_(isSink) {
  holder_.around_ = this;
}

void GraphNode::removeHolder(const Holder& holder) noexcept {
  // Search from the end, since handles that are only captured for a short time are there.
  auto place = std::find(holders_.rbegin(), holders_.rend(), &holder);
  *place = holders_.back();
  holders_.pop_back();
}

void GraphNode::unreferenced() noexcept {
  if (life_ == Life::alive) {
    graph_.suspect(*this);
  } else if (life_ == Life::outlived && holders_.empty()) {
    destroy();
  }
}

// Links and depths.

NodeGraph::NodeGraph(Universe& universe) : universe_(universe) {
  universe.addHousekeeping([this] { takeDownUnheld(); });
}

void NodeGraph::deepen(GraphNode& predecessor, GraphNode& successor) {
  const int depth = predecessor.depth_;
  auto raise = [&](GraphNode& node, int least) {
    if (node.depth_ >= least || node.depth_ == kBase) return false;
    node.depth_ = least;
    return hasSuccessor(node);
  };
  if (raise(successor, depth + 1)) {
    std::vector<GraphNode*> raised{&successor};
    while (!raised.empty()) {
      GraphNode& node = *raised.back();
      raised.pop_back();
      for (const Link& link : node.successors_)
        if (raise(*link.successor, node.depth_ + 1)) raised.push_back(link.successor);
    }
  }
  if (predecessor.depth_ != depth) throw Error("Cannot add cyclic link");
}

void NodeGraph::link(GraphNode& predecessor, GraphNode& successor) {
  Link& link = successor.ownLink_.successor ? *new Link : successor.ownLink_;
  link.predecessor = &predecessor;
  link.successor = &successor;
  link.madeAt = moment;
  predecessor.successors_.append(link);
  successor.predecessors_.append(link);
  if (successor.isStrong()) strengthen(predecessor);
}

bool NodeGraph::unlink(GraphNode& predecessor, GraphNode& successor) {
  for (Link& link : successor.predecessors_) {
    if (link.predecessor != &predecessor) continue;
    remove(link);
    return true;
  }
  return false;
}

void NodeGraph::disconnect(GraphNode& node) {
  while (Link* link = node.successors_.first) remove(*link);
  while (Link* link = node.predecessors_.first) remove(*link);
  node.depth_ = kDone;
}

void NodeGraph::remove(Link& link) noexcept {
  GraphNode& predecessor = *link.predecessor;
  GraphNode& successor = *link.successor;
  for (Successors* walk = walking_; walk; walk = walk->outer_)
    if (walk->next_ == &link) walk->next_ = link.behind[0];
  if (successor.isStrong()) weaken(predecessor);
  predecessor.successors_.remove(link);
  successor.predecessors_.remove(link);
  if (&link == &successor.ownLink_) {
    link = {};
  } else {
    delete &link;
  }
  // The link may have been the last thing that kept either node alive.
  if (predecessor.references() == 0) suspect(predecessor);
  if (successor.references() == 0) suspect(successor);
}

/// Called when the node has got a link to a sink, or to a node that leads to one.
void NodeGraph::strengthen(GraphNode& node) {
  work_.push_back(&node);
  while (!work_.empty()) {
    GraphNode& stronger = *work_.back();
    work_.pop_back();
    if (++stronger.strongSuccessors_ > 1 || stronger.isSink_) continue;
    for (const Link& link : stronger.predecessors_) work_.push_back(link.predecessor);
  }
}

void NodeGraph::weaken(GraphNode& node) {
  work_.push_back(&node);
  while (!work_.empty()) {
    GraphNode& weaker = *work_.back();
    work_.pop_back();
    if (--weaker.strongSuccessors_ > 0 || weaker.isSink_) continue;
    for (const Link& link : weaker.predecessors_) work_.push_back(link.predecessor);
  }
}

std::vector<GraphNode*> NodeGraph::predecessors(const GraphNode& node) {
  std::vector<GraphNode*> result;
  for (const Link& link : node.predecessors_) result.push_back(link.predecessor);
  return result;
}

std::vector<GraphNode*> NodeGraph::successors(const GraphNode& node) {
  std::vector<GraphNode*> result;
  for (const Link& link : node.successors_) result.push_back(link.successor);
  return result;
}

// Which nodes are in use.

void NodeGraph::removeHolder(GraphNode& node, const Holder& holder) noexcept {
  node.removeHolder(holder);
  if (node.references() == 0) node.unreferenced();
}

void NodeGraph::takeInside(GraphNode& node, const Holder& holder) {
  node.holders_.push_back(&holder);
  node.release();
}

void NodeGraph::takeOutside(GraphNode& node, const Holder& holder) noexcept {
  node.retain();
  node.removeHolder(holder);
}

void NodeGraph::suspect(GraphNode& node) noexcept {
  if (node.life_ != GraphNode::Life::alive) return;
  node.life_ = GraphNode::Life::suspect;
  suspects_.push_back(&node);
  universe_.requestHousekeeping();
}

void NodeGraph::takeDownUnheld() {
  if (suspects_.empty()) return;
  if (busy_ > 0) return universe_.requestHousekeeping();
  // Destroying nodes releases others, which are checked in the next round.
  while (!suspects_.empty()) {
    auto suspects = std::exchange(suspects_, {});
    for (GraphNode* node : suspects) node->life_ = GraphNode::Life::alive;
    round_ = ++looks_;
    std::vector<GraphNode*> unheld;
    for (GraphNode* node : suspects)
      if (node->life_ == GraphNode::Life::alive) isHeld(*node, unheld);
    takeDown(unheld);
  }
  // Check these nodes at the next housekeeping, but don't request one for them.
  for (const auto& doubtful : std::exchange(doubtful_, {}))
    if (GraphNode* node = doubtful.get(); node && node->life_ == GraphNode::Life::alive) {
      node->life_ = GraphNode::Life::suspect;
      suspects_.push_back(node);
    }
}

/// Returns whether a node is in use: searches the nodes that keep it alive, the nodes that keep
/// those alive, and so on, for one that is referenced from outside the graph. If there is none,
/// adds the node and all nodes that were visited to `unheld`.
bool NodeGraph::isHeld(GraphNode& node, std::vector<GraphNode*>& unheld) {
  const size_t first = unheld.size();
  const uint64_t look = ++looks_;
  ways_.clear();
  size_t from = first;
  auto holds = [&](GraphNode& holder) {
    if (holder.references() > 0 || holder.seen_ == round_) return true;
    if (holder.seen_ == look || holder.life_ == GraphNode::Life::goingDown) return false;
    holder.seen_ = look;
    unheld.push_back(&holder);
    ways_.push_back(from);
    return false;
  };
  auto isHeldByAny = [&](GraphNode& held) {
    for (const Link& link : held.successors_)
      if (holds(*link.successor)) return true;
    if (held.isStrong())
      for (const Link& link : held.predecessors_)
        if (holds(*link.predecessor)) return true;
    for (const Holder* holder : held.holders_) {
      auto* keeper = const_cast<GraphNode*>(holder->keeper());
      if (!keeper || holds(*keeper)) return true;
    }
    return held.mayBeHeldElsewhere_ && held.isHeldElsewhere();
  };

  if (holds(node)) return true;
  for (; from < unheld.size(); from++) {
    if (!isHeldByAny(*unheld[from])) continue;
    // All nodes on the path to this one are in use. Mark them, so that later searches of this round
    // can stop there.
    for (size_t held = from;; held = ways_[held - first]) {
      unheld[held]->seen_ = round_;
      if (held == first) break;
    }
    unheld.resize(first);
    return true;
  }
  for (size_t i = first; i < unheld.size(); i++) unheld[i]->life_ = GraphNode::Life::goingDown;
  return false;
}

void NodeGraph::takeDown(const std::vector<GraphNode*>& nodes) noexcept {
  // Destructors of callables and values must not find these nodes any more through weak references.
  for (GraphNode* node : nodes) node->forgetWeakly();
  for (GraphNode* node : nodes) disconnect(*node);
  for (GraphNode* node : nodes) node->dissolve();
  for (GraphNode* node : nodes) {
    node->life_ = GraphNode::Life::outlived;
    if (node->references() == 0) node->unreferenced();
  }
}

}  // namespace talvo
