// Operators that change a stream: replacing values, ending early, accumulating a state, and
// merging.

#include <array>

#include "core/Error.h"
#include "reactive/ReactiveEngine.h"

namespace talvo {

namespace {

class ConstantEventNode final : public Node {
 public:
  explicit ConstantEventNode(Packed value) : value_(handleHolder(), std::move(value)) {}
  std::string_view className() const noexcept override { return "constantE"; }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError()) return Node::receive(value, from);
    emit(value_.get());
  }
  void dissolve() noexcept override {
    Node::dissolve();
    value_.clear();
  }
  KeptValue value_;
};

class TakeNode final : public Node {
 public:
  explicit TakeNode(double count) : left_(count) {}
  std::string_view className() const noexcept override { return "takeE"; }

 private:
  void receive(const Packed& value, Node& from) override {
    if (--left_ <= 0) engine_.endLater(*this);
    Node::receive(value, from);
  }
  double left_;
};

class EndAfterErrorNode final : public Node {
 public:
  std::string_view className() const noexcept override { return "endAfterErrorE"; }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError()) engine_.endLater(*this);
    Node::receive(value, from);
  }
};

template <class Base>
class AccumulateNode final : public Base {
 public:
  template <class... T>
  explicit AccumulateNode(Value state, T&&... arguments)
      : Base(std::forward<T>(arguments)...), state_(this->handleHolder(), std::move(state)) {}
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "accumulateE" : "accumulateB";
  }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError()) return Base::receive(value, from);
    Values arguments{state_.peek().first()};
    arguments.append(value.values());
    Reaction reaction = this->function_(arguments);
    if (reaction.kind == Reaction::Kind::value) state_.set(reaction.value.first());
    this->engine_.react(*this, std::move(reaction), value);
  }
  void dissolve() noexcept override {
    Base::dissolve();
    state_.clear();
  }
  KeptValue state_;
};

class MergeNode final : public Node {
 public:
  explicit MergeNode(const Node& left) : left_(&left) {}
  std::string_view className() const noexcept override { return "mergeE"; }

 private:
  void receive(const Packed& value, Node& from) override {
    const bool isLeft = &from == left_;
    if (!pending_ || isLeft) pending_ = value;
    engine_.schedule(*this);
  }
  void run() override { emit(*std::exchange(pending_, std::nullopt)); }

  const Node* left_;
  std::optional<Packed> pending_;
};

class AnyNode final : public Node {
 public:
  std::string_view className() const noexcept override { return "anyE"; }

 private:
  void receive(const Packed&, Node&) override { engine_.schedule(*this); }
  void run() override { emit(Value(true)); }
};

}  // namespace

Event Node::constantE(Packed value) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<ConstantEventNode>(std::move(value)), this);
}

Event Node::takeE(double count) {
  if (!(count > 0)) throw Error("Expected positive numeric parameter for takeE.");
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<TakeNode>(count), this);
}

Event Node::endAfterErrorE() {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<EndAfterErrorNode>(), this);
}

Event Node::accumulateE(NodeFunction function, Value state) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(
      make<AccumulateNode<Node>>(std::move(state), std::move(function).as("accumulateE")), this);
}

AnyBehavior Node::accumulateB(NodeFunction function, Value state, const Values& further) {
  Values initial{state};
  initial.append(further);
  if (isDone()) return LkReactive::constantB(initial);
  return engine_.connect(make<AccumulateNode<BehaviorNode>>(std::move(state), Packed(initial),
                                                            std::move(function).as("accumulateB")),
                         this);
}

Event Node::mergeE(const Event& other) {
  const bool otherIsDone = !other || other->isDone();
  if (isDone()) return otherIsDone ? LkReactive::zeroE() : other;
  if (otherIsDone) return Event(this);
  return engine_.connect(make<MergeNode>(*this), std::array{this, other.get()});
}

Event LkReactive::anyE(std::span<const Event> nodes) {
  std::vector<Node*> live;
  for (const Event& node : nodes)
    if (node && !node->isDone()) live.push_back(node.get());
  if (live.empty()) return zeroE();
  return ReactiveEngine::current().connect(make<AnyNode>(), live);
}

}  // namespace talvo
