#include "reactive/NodeGraph.h"

#include <algorithm>

#include "core/Error.h"

namespace talvo {

// Handles and their holders.

void HandleHolder::belongTo(const Object* object) { object_ = Weak<const Object>(object); }

const GraphNode* HandleHolder::node() const noexcept {
  return node_ ? node_ : dynamic_cast<const GraphNode*>(object_.get());
}

HandleHolder::Scope::Scope(HandleHolder& holder) noexcept
    : previous_(std::exchange(NodeGraph::current().currentHolder_, &holder)) {}

HandleHolder::Scope::~Scope() { NodeGraph::current().currentHolder_ = previous_; }

NodeHandle::NodeHandle(GraphNode* node)
    : holder_(node ? node->graph_.currentHolder_ : NodeGraph::current().currentHolder_) {
  hold(node);
}

NodeHandle::NodeHandle(NodeHandle&& other) noexcept
    : holder_(other.node_ ? other.node_->graph_.currentHolder_
                          : NodeGraph::current().currentHolder_) {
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
  handleHolder_.node_ = this;
}

void GraphNode::removeHolder(const HandleHolder& holder) noexcept {
  // Search from the end, since handles that are only captured for a short time are there.
  auto found = std::find(holders_.rbegin(), holders_.rend(), &holder);
  assert(found != holders_.rend());
  *found = holders_.back();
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
  universe.addHousekeeping([this] { destroyUnused(); });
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
  assert(!isDone(predecessor) && !isDone(successor));
  assert(predecessor.depth_ < successor.depth_ || successor.depth_ == kBase);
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
  assert(node.strongSuccessors_ == 0);
  node.depth_ = kDone;
}

void NodeGraph::remove(Link& link) noexcept {
  GraphNode& predecessor = *link.predecessor;
  GraphNode& successor = *link.successor;
  for (Successors* walk = walking_; walk; walk = walk->outer_)
    if (walk->next_ == &link) walk->next_ = link.behind[0];
  predecessor.successors_.remove(link);
  successor.predecessors_.remove(link);
  if (&link == &successor.ownLink_) {
    link = {};
  } else {
    delete &link;
  }
  // The link has to be gone by now: in a cycle, `weaken` would follow it back from the successor.
  if (successor.isStrong()) weaken(predecessor);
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
    assert(weaker.strongSuccessors_ > 0);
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

void NodeGraph::removeHolder(GraphNode& node, const HandleHolder& holder) noexcept {
  node.removeHolder(holder);
  if (node.references() == 0) node.unreferenced();
}

void NodeGraph::convertToHeld(GraphNode& node, const HandleHolder& holder) {
  node.holders_.push_back(&holder);
  node.release();
}

void NodeGraph::convertToCounted(GraphNode& node, const HandleHolder& holder) noexcept {
  node.retain();
  node.removeHolder(holder);
}

void NodeGraph::suspect(GraphNode& node) noexcept {
  if (node.life_ != GraphNode::Life::alive) return;
  node.life_ = GraphNode::Life::suspect;
  suspects_.push_back(&node);
  universe_.requestHousekeeping();
}

void NodeGraph::destroyUnused() {
  if (suspects_.empty()) return;
  if (busy_ > 0) return universe_.requestHousekeeping();
  // Destroying nodes releases others, which are checked in the next round.
  while (!suspects_.empty()) {
    auto suspects = std::exchange(suspects_, {});
    for (GraphNode* node : suspects) node->life_ = GraphNode::Life::alive;
    round_ = ++searches_;
    std::vector<GraphNode*> unused;
    for (GraphNode* node : suspects)
      if (node->life_ == GraphNode::Life::alive) isInUse(*node, unused);
    destroyNodes(unused);
  }
  // Check these nodes at the next housekeeping, but don't request one for them.
  for (const auto& weak : std::exchange(toCheckAgain_, {}))
    if (GraphNode* node = weak.get(); node && node->life_ == GraphNode::Life::alive) {
      node->life_ = GraphNode::Life::suspect;
      suspects_.push_back(node);
    }
}

/// Returns whether something outside the graph keeps this node alive, or `keeps` returns true for
/// one of the nodes that do. The top of NodeGraph.h lists these.
template <class F>
bool NodeGraph::isKeptAlive(const GraphNode& node, F keeps) {
  for (const Link& link : node.successors_)
    if (keeps(*link.successor)) return true;
  if (node.isStrong())
    for (const Link& link : node.predecessors_)
      if (keeps(*link.predecessor)) return true;
  for (const HandleHolder* holder : node.holders_) {
    auto* holderNode = const_cast<GraphNode*>(holder->node());
    if (!holderNode || keeps(*holderNode)) return true;
  }
  return node.mayBeHeldElsewhere_ && node.isHeldElsewhere();
}

/// Returns whether a node is in use: searches the nodes that keep it alive, the nodes that keep
/// those alive, and so on, for one that is referenced from outside the graph. If there is none,
/// adds the node and all nodes that were visited to `unused`.
bool NodeGraph::isInUse(GraphNode& node, std::vector<GraphNode*>& unused) {
  const size_t first = unused.size();
  const uint64_t search = ++searches_;
  reachedFrom_.clear();
  size_t from = first;  // position in `unused` of the node whose keepers are being visited
  // Returns whether a node is known to be in use. Otherwise adds it to the search.
  auto visit = [&](GraphNode& keeper) {
    if (keeper.references() > 0 || keeper.seen_ == round_) return true;
    if (keeper.seen_ == search || keeper.life_ == GraphNode::Life::goingDown) return false;
    keeper.seen_ = search;
    unused.push_back(&keeper);
    reachedFrom_.push_back(from);
    return false;
  };

  if (visit(node)) return true;
  for (; from < unused.size(); from++) {
    if (!isKeptAlive(*unused[from], visit)) continue;
    // All nodes on the path to this one are in use. Mark them, so that later searches of this round
    // can stop there.
    for (size_t kept = from;; kept = reachedFrom_[kept - first]) {
      unused[kept]->seen_ = round_;
      if (kept == first) break;
    }
    unused.resize(first);
    return true;
  }
  for (size_t i = first; i < unused.size(); i++) unused[i]->life_ = GraphNode::Life::goingDown;
  return false;
}

void NodeGraph::destroyNodes(const std::vector<GraphNode*>& nodes) noexcept {
  for ([[maybe_unused]] GraphNode* node : nodes) assert(node->references() == 0);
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
