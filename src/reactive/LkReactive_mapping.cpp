// Mapping and filtering: for each value received, at most one is sent. Each operator has one class
// template for both its event and its behaviour.

#include "core/HxUnknown.h"
#include "core/Table.h"
#include "reactive/ReactiveEngine.h"

namespace talvo {

namespace {

template <class Base>
class MapNode final : public Base {
 public:
  using Base::Base;
  std::string_view className() const noexcept override { return kIsEvent<Base> ? "mapE" : "mapB"; }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError()) return Base::receive(value, from);
    this->engine_.react(*this, this->function_(value.values()), value);
  }
};

Values withStatus(const Packed& value) {
  Values result{value.isError() ? "error" : "data"};
  result.append(value.isError() ? Args(Value(value.message())) : value.values());
  return result;
}

template <class Base>
class RawMapNode final : public Base {
 public:
  using Base::Base;
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "rawMapE" : "rawMapB";
  }

 private:
  void receive(const Packed& value, Node&) override {
    this->engine_.react(*this, this->function_(withStatus(value)), value);
  }
};

bool passes(const Reaction& reaction) {
  return reaction.kind == Reaction::Kind::notCalled ||
         (reaction.kind == Reaction::Kind::value && reaction.value.first().isTrue());
}

template <class Base>
class FilterNode final : public Base {
 public:
  using Base::Base;
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "filterE" : "filterB";
  }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError() || passes(this->function_(value.values()))) Base::receive(value, from);
  }
};

template <class Base>
class SkipErrorsNode final : public Base {
 public:
  using Base::Base;
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "skipErrorsE" : "skipErrorsB";
  }

 private:
  void receive(const Packed& value, Node& from) override {
    if (!value.isError()) Base::receive(value, from);
  }
};

/// Returns the initial value of a behaviour: the function's result for the current value, or `none`
/// if the function skips that value.
Packed startWith(Reaction reaction, const Packed& now, Packed none) {
  switch (reaction.kind) {
    case Reaction::Kind::same:
      return now;
    case Reaction::Kind::skip:
      return none;
    case Reaction::Kind::done:
      return Value();
    default:
      return std::move(reaction.value);
  }
}

}  // namespace

// Events.

Event Node::mapE(NodeFunction function) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<MapNode<Node>>(std::move(function).as("mapE")), this);
}

Event Node::closingMapE(NodeFunction function) {
  Event result = mapE(std::move(function));
  result->addCloseTarget(this);
  return result;
}

Event Node::filterE(NodeFunction predicate) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<FilterNode<Node>>(std::move(predicate).as("filterE")), this);
}

Event Node::skipErrorsE() {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<SkipErrorsNode<Node>>(), this);
}

Event Node::rawMapE(StatusFunction function) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<RawMapNode<Node>>(std::move(function).as("rawMapE")), this);
}

// Behaviours.

AnyBehavior BehaviorNode::mapB(NodeFunction function) {
  function = std::move(function).as("mapB");
  const Packed now = packedNow();
  Packed initial = now;
  if (!now.isError()) {
    Reaction reaction = function(now.values());
    const bool isOver = reaction.kind == Reaction::Kind::done;
    initial = startWith(std::move(reaction), now, Value());
    if (isOver) return LkReactive::constantB(std::move(initial));
  }
  if (isDone()) return LkReactive::constantB(std::move(initial));
  return engine_.connectUpToDate(
      make<MapNode<BehaviorNode>>(std::move(initial), std::move(function)), this);
}

AnyBehavior BehaviorNode::closingMapB(NodeFunction function) {
  Behavior result = mapB(std::move(function));
  result->addCloseTarget(this);
  return result;
}

AnyBehavior BehaviorNode::rawMapB(StatusFunction function) {
  NodeFunction raw = std::move(function).as("rawMapB");
  const Packed now = packedNow();
  Reaction reaction = raw(withStatus(now));
  const bool isOver = isDone() || reaction.kind == Reaction::Kind::done;
  Packed initial = startWith(std::move(reaction), now, {});
  if (isOver) return LkReactive::constantB(std::move(initial));
  return engine_.connectUpToDate(make<RawMapNode<BehaviorNode>>(std::move(initial), std::move(raw)),
                                 this);
}

AnyBehavior BehaviorNode::filterB(NodeFunction predicate, Packed initial) {
  predicate = std::move(predicate).as("filterB");
  const Packed now = packedNow();
  if (now.isError() || passes(predicate(now.values()))) initial = now;
  if (isDone()) return LkReactive::constantB(std::move(initial));
  return engine_.connectUpToDate(
      make<FilterNode<BehaviorNode>>(std::move(initial), std::move(predicate)), this);
}

AnyBehavior BehaviorNode::skipErrorsB(Packed initial) {
  if (!isErrorNow()) initial = packedNow();
  if (isDone()) return LkReactive::constantB(std::move(initial));
  return engine_.connectUpToDate(make<SkipErrorsNode<BehaviorNode>>(std::move(initial)), this);
}

AnyBehavior BehaviorNode::propertyB(std::string_view field, std::optional<Value> otherwise) {
  return mapB([field = Value(field), otherwise = std::move(otherwise)](Value value) -> Reaction {
    if (!value.isTrue()) return otherwise ? *otherwise : value;
    return HxUnknown::field(value, field.text());
  });
}

Behavior<bool> BehaviorNode::toBooleanB() {
  return mapB([](Value value) { return value.isTrue(); });
}

}  // namespace talvo
