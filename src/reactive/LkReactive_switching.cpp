// Switches. The outer node sends other nodes, and the switch sends what the latest of these inner
// nodes sends. A switch owns its inner node, and closes it when it switches to another one.

#include <algorithm>

#include "core/Error.h"
#include "reactive/ReactiveEngine.h"

namespace talvo {

namespace {

enum class Follows {
  nodes,    // the outer node only sends nodes
  results,  // it sends results of a function: plain values or behaviours
};

bool holdsBehavior(Args values) {
  return std::ranges::any_of(
      values, [](const Value& value) { return value.as<BehaviorNode>() != nullptr; });
}

template <class Base>
class SwitchNode final : public Base {
 public:
  template <class... T>
  explicit SwitchNode(const Node* outer, Follows follows, T&&... initial)
      : Base(std::forward<T>(initial)...),
        outer_(outer),
        follows_(follows),
        inner_(this->handleHolder()),
        chosen_(this->handleHolder()) {}
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "mapSwitchE" : "mapSwitchB";
  }

  /// Switches to another node; null for none. If that node has already ended, its current value is
  /// used, and the switch never closes it.
  void follow(Node* chosen) {
    const Event next(chosen && !chosen->isDone() ? chosen : nullptr);
    if (this->hasBeenOrWillBeClosed()) {
      if (next) next->close();
      return;
    }
    chosen_ = Event(chosen);
    if (inner_ == next) return;
    if (const Event previous = inner_) {
      inner_ = nullptr;
      this->engine_.removeLink(*previous, *this);
      this->removeCloseTarget(previous.get());
      previous->close();
    }
    if (!next) return;
    this->addCloseTarget(next.get());
    inner_ = next;
    this->engine_.addLink(*next, *this);
  }

 private:
  void receive(const Packed& value, Node& from) override {
    if (&from == outer_) choose(value);
    if (&from == inner_.get()) sendLater(value);
  }

  void choose(const Packed& value) {
    if (value.isError()) return showInstead(value);
    if (follows_ == Follows::results) {
      if (!holdsBehavior(value.values())) return showInstead(value);
      Behavior result = LkReactive::argTupleB(Values(value.values()), true);
      sendLater(result->packedNow());
      return follow(result.get());
    }
    const Value& choice = value.first();
    auto* node = choice.as<Node>();
    if (node && node == chosen_.get()) return;
    pending_.reset();
    if (!choice.isTrue()) return follow(nullptr);
    if (!LkReactive::isEventNode(choice)) {
      Universe::current().process().print("switchE expects to receive event nodes; got " +
                                          choice.toText());
      return showInstead(Packed::error("Expected to receive event node"));
    }
    if (auto* behavior = choice.as<BehaviorNode>()) sendLater(behavior->packedNow());
    follow(node);
  }

  void showInstead(const Packed& value) {
    follow(nullptr);
    sendLater(value);
  }

  void sendLater(Packed value) {
    pending_ = std::move(value);
    this->engine_.schedule(*this);
  }

  void run() override {
    if (auto value = std::exchange(pending_, std::nullopt)) Base::emit(std::move(*value));
  }

  void receiveEnd() override {
    if (outer_ && outer_->isDone()) outer_ = nullptr;
    if (const Event inner = inner_; inner && inner->isDone()) {
      inner_ = nullptr;
      inner->close();
    }
    Base::receiveEnd();
  }

  void dissolve() noexcept override {
    Base::dissolve();
    inner_ = nullptr;
    chosen_ = nullptr;
  }

  const Node* outer_;  // null once it has ended
  const Follows follows_;
  Event inner_;   // the node that is linked to this one
  Event chosen_;  // the last node that the outer node has sent
  std::optional<Packed> pending_;
};

/// Wraps the function that chooses the inner node. If it can't take a value, the switch sends that
/// value instead.
NodeFunction choosing(NodeFunction function, const char* operation) {
  return std::move(function).as(operation).replaceMisfits(
      [](Packed value) -> Packed { return Value(LkReactive::constantB(std::move(value))); });
}

/// Returns a behaviour that follows `inner` first, and later the nodes that `outer` sends.
AnyBehavior switchB(const AnyBehavior& outer, Follows follows, const AnyBehavior& inner,
                    Packed initial) {
  if (outer->isDone() && (!inner || inner->isDone()))
    return LkReactive::constantB(std::move(initial));
  Node* live = outer->isDone() ? nullptr : outer.get();
  auto result = ReactiveEngine::current().connectUpToDate(
      make<SwitchNode<BehaviorNode>>(live, follows, std::move(initial)),
      ReactiveEngine::Nodes(&live, live ? 1 : 0));
  if (inner) result->follow(inner.get());
  return result;
}

}  // namespace

Event Node::mapSwitchE(NodeFunction function) {
  const Event choices = mapE(choosing(std::move(function), "mapSwitchE"));
  if (choices->isDone()) return choices;
  Event result =
      engine_.connect(make<SwitchNode<Node>>(choices.get(), Follows::nodes), choices.get());
  result->addCloseTarget(choices.get());
  return result;
}

Event Node::closingMapSwitchE(NodeFunction function) {
  Event result = mapSwitchE(std::move(function));
  result->addCloseTarget(this);
  return result;
}

AnyBehavior BehaviorNode::mapSwitchB(NodeFunction function) {
  const Behavior choices = mapB(choosing(std::move(function), "mapSwitchB"));
  Packed initial = choices->packedNow();
  AnyBehavior inner;
  const bool endedWithNone = choices->isDone() && initial.first().isAbsent();
  if (!initial.isError() && !endedWithNone) {
    if (!LkReactive::isEventNode(initial.first()))
      throw Error("Value should have been an event node.");
    inner = AnyBehavior(initial.first().as<BehaviorNode>());
    if (!inner) throw Error("Value should have been a behavior.");
    initial = inner->packedNow();
  }
  Behavior result = switchB(choices, Follows::nodes, inner, std::move(initial));
  result->addCloseTarget(choices.get());
  return result;
}

AnyBehavior BehaviorNode::closingMapSwitchB(NodeFunction function) {
  Behavior result = mapSwitchB(std::move(function));
  result->addCloseTarget(this);
  return result;
}

AnyBehavior LkReactive::dataCallB(NodeFunction function, const Values& inputs) {
  if (!function) throw Error("No function provided.");
  const Behavior arguments = argTupleB(inputs);
  const Behavior results = arguments->mapB(std::move(function).as("dataCallB"));
  Packed initial = results->packedNow();
  AnyBehavior inner;
  if (holdsBehavior(initial.values())) {
    inner = argTupleB(Values(initial.values()), true);
    initial = inner->packedNow();
  }
  Behavior result = switchB(results, Follows::results, inner, std::move(initial));
  result->addCloseTarget(results.get());
  result->addCloseTarget(arguments.get());
  return result;
}

AnyBehavior LkReactive::dataCallB(const AnyBehavior& function, const Values& inputs) {
  Values all{function};
  all.append(inputs);
  return dataCallB([](const Function& call, Args values) { return call(values); }, all);
}

}  // namespace talvo
