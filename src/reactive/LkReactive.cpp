#include "reactive/LkReactive.h"

#include "reactive/ReactiveEngine.h"

namespace talvo {

// Every node.

Node::Node(NodeFunction function, bool isSink)
    : GraphNode(isSink), engine_(ReactiveEngine::current()), function_(std::move(function)) {
  if (function_) function_.belongTo(*this);
}

void Node::receiveEnd() {
  if (!NodeGraph::hasPredecessor(*this)) engine_.end(*this);
}

void Node::onEnd() noexcept { engine_.discard(std::move(function_)); }

void Node::onClose() {
  if (!isDone()) engine_.inputEnd(*this);
}

void Node::dissolve() noexcept {
  GraphNode::dissolve();
  function_ = {};
  debugHook_ = nullptr;
}

void Node::setDebugHook(std::string name, std::function<void(std::string_view line)> hook) {
  if (!hook)
    hook = [&process = Universe::current().process()](std::string_view line) {
      process.print(line);
    };
  const bool isBehavior = dynamic_cast<BehaviorNode*>(this);
  std::string prefix =
      (isBehavior ? "B< " : "E< ") + (name.empty() ? name : name + " : ") + toText() + " >-> ";
  auto tell = [prefix = std::move(prefix), hook = std::move(hook)](const Packed* value) {
    if (!value) return hook(prefix + "DONE");
    if (value->isError()) return hook(prefix + "ERROR: " + std::string(value->message()));
    constexpr size_t kShown = 3;
    std::string text;
    for (const Value& each : value->values()) {
      if (&each == value->values().begin() + kShown) break;
      text += (text.empty() ? "" : ", ") + each.toText();
    }
    if (value->values().empty()) text = "< none >";
    if (value->values().size() > kShown) text += ",...";
    hook(prefix + "DATA: " + text);
  };
  debugHook_ = std::make_unique<std::function<void(const Packed*)>>(std::move(tell));
}

// Behaviours.

BehaviorNode::BehaviorNode(Packed initial, NodeFunction function, bool isSink)
    : Node(std::move(function), isSink), current_(handleHolder(), std::move(initial)) {
  closesWhenDone_ = false;
}

void BehaviorNode::dissolve() noexcept {
  Node::dissolve();
  current_.clear();
}

// Sources, variables and constants.

void SourceNode::post(Packed value) { engine_.input(*this, std::move(value)); }

void VariableNode::set(Packed value) {
  if (value == current_.peek()) return;
  const Packed before = current_.get();  // destroyed last: its destructor may set this again
  current_.set(value);
  engine_.input(*this, std::move(value));
}

namespace {

class ZeroNode final : public Node {
 public:
  std::string_view className() const noexcept override { return "zeroE"; }
};

class ConstantNode final : public BehaviorNode {
 public:
  using BehaviorNode::BehaviorNode;
  std::string_view className() const noexcept override { return "constantB"; }
};

class HoldNode final : public BehaviorNode {
 public:
  using BehaviorNode::BehaviorNode;
  std::string_view className() const noexcept override { return "holdB"; }
};

}  // namespace

AnyBehavior Node::holdB(Packed initial) {
  if (isDone()) return LkReactive::constantB(std::move(initial));
  return engine_.connect(make<HoldNode>(std::move(initial)), this);
}

AnyBehavior Node::closingHoldB(Packed initial) {
  Behavior result = holdB(std::move(initial));
  result->addCloseTarget(this);
  return result;
}

namespace LkReactive {

SourceEvent sourceE() { return make<SourceNode>(); }
VariableBehavior variableB(Packed initial) { return make<VariableNode>(std::move(initial)); }
Event zeroE() { return ReactiveEngine::current().ended(make<ZeroNode>()); }
AnyBehavior constantB(Packed value) {
  return ReactiveEngine::current().ended(make<ConstantNode>(std::move(value)));
}
AnyBehavior constantErrorB(const Value& message) {
  return constantB(LkRPackedValues::error(message));
}

bool isEventNode(const Value& value) noexcept {
  auto* node = value.as<Node>();
  return node && !node->hasBeenOrWillBeClosed();
}

bool isBehavior(const Value& value) noexcept {
  return value.as<BehaviorNode>() && isEventNode(value);
}

}  // namespace LkReactive

}  // namespace talvo
