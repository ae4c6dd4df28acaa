// Operators that combine several behaviours. The result is computed again after all inputs have
// their new values.

#include <algorithm>
#include <unordered_map>
#include <variant>

#include "core/Error.h"
#include "core/Table.h"
#include "reactive/LkPromises.h"
#include "reactive/ReactiveEngine.h"

namespace talvo {

namespace {

/// The behaviours and plain values that an operator combines.
class Inputs {
 public:
  Inputs(HandleHolder& holder, const Values& inputs) : plain_(holder, plainOnes(inputs)) {
    HandleHolder::Scope scope(holder);
    behaviors_.reserve(inputs.size());
    for (const Value& input : inputs) behaviors_.emplace_back(input.as<BehaviorNode>());
  }

  /// Returns the first input that is in error; null if there is none.
  const BehaviorNode* inError() const noexcept {
    for (const AnyBehavior& behavior : behaviors_)
      if (behavior && behavior->isErrorNow()) return behavior.get();
    return nullptr;
  }
  /// Returns the first value of each input, but all values of the last one.
  Values values() const {
    Values result;
    size_t plain = 0;
    for (const AnyBehavior& behavior : behaviors_) {
      if (!behavior) {
        result.push(plain_.peek().values()[plain++]);
      } else if (&behavior == &behaviors_.back()) {
        result.append(behavior->valuesNow());
      } else {
        result.push(behavior->valueNow());
      }
    }
    return result;
  }
  /// The inputs that can still change.
  std::vector<Node*> nodes() const {
    std::vector<Node*> result;
    for (const AnyBehavior& behavior : behaviors_)
      if (LkReactive::isEventNode(behavior)) result.push_back(behavior.get());
    return result;
  }
  void clear() noexcept {
    behaviors_.clear();
    plain_.clear();
  }

 private:
  static Packed plainOnes(const Values& inputs) {
    Values result;
    for (const Value& input : inputs)
      if (!input.as<BehaviorNode>()) result.push(input);
    return result;
  }
  std::vector<AnyBehavior> behaviors_;  // null in place of a plain value
  KeptValue plain_;
};

/// Computes its value once after any of its inputs has changed.
class CombiningNode : public BehaviorNode {
 public:
  CombiningNode(const Values& inputs, NodeFunction function = {})
      : BehaviorNode({}, std::move(function)), inputs_(handleHolder(), inputs) {}
  std::vector<Node*> inputs() const { return inputs_.nodes(); }

 protected:
  void receive(const Packed&, Node&) final { engine_.schedule(*this); }
  void onEnd() noexcept final {
    BehaviorNode::onEnd();
    inputs_.clear();
  }
  void dissolve() noexcept final {
    BehaviorNode::dissolve();
    inputs_.clear();
  }
  Inputs inputs_;
};

class TupleNode final : public CombiningNode {
 public:
  explicit TupleNode(const Values& inputs) : CombiningNode(inputs) { current_.set(tuple()); }
  std::string_view className() const noexcept override { return "argTupleB"; }

 private:
  void run() override { emit(tuple()); }
  Packed tuple() const {
    const BehaviorNode* inError = inputs_.inError();
    return inError ? inError->packedNow() : Packed(inputs_.values());
  }
};

class CallNode final : public CombiningNode {
 public:
  CallNode(NodeFunction function, const Values& inputs)
      : CombiningNode(inputs, std::move(function)) {
    Reaction first = call();
    if (first.kind >= Reaction::Kind::value) current_.set(std::move(first.value));
  }
  std::string_view className() const noexcept override { return "callB"; }

 private:
  void run() override { engine_.react(*this, call(), packedNow()); }
  Reaction call() {
    try {
      return function_(inputs_.values());
    } catch (...) {
      return Packed::error(currentErrorMessage());
    }
  }
};

template <class N>
AnyBehavior connectInputs(const Ref<N>& node) {
  auto& engine = ReactiveEngine::current();
  const std::vector<Node*> inputs = node->inputs();
  return inputs.empty() ? engine.ended(node) : engine.connectUpToDate(node, inputs);
}

/// The table given to `tableB`, with its behaviours moved to a list.
struct Pattern {
  using Fields = std::vector<std::pair<Value, Pattern>>;

  Pattern(const Value& value, Values& behaviors) {
    if (value.as<BehaviorNode>()) {
      const size_t place = std::ranges::find(behaviors, value) - behaviors.begin();
      if (place == behaviors.size()) behaviors.push(value);
      content = place;
    } else if (value.as<Node>()) {
      throw Error("We do not support event nodes in templates for tableB. holdB?");
    } else if (LkPromises::isPromise(value)) {
      throw Error("We do not support promises in templates for tableB. untilResolvedB?");
    } else if (value.isTable()) {
      Fields fields;
      for (auto [key, field] : value.table()) fields.emplace_back(key, Pattern(field, behaviors));
      content = std::move(fields);
    } else {
      content = value;
    }
  }

  /// Returns a copy of the table in which the behaviours are replaced by these values.
  Value fill(Args values) const {
    if (auto* place = std::get_if<size_t>(&content)) return values[*place];
    if (auto* plain = std::get_if<Value>(&content)) return *plain;
    Table result;
    for (const auto& [key, field] : std::get<Fields>(content)) result.set(key, field.fill(values));
    return result;
  }

  std::variant<Value, size_t, Fields> content;
};

/// Maps functions to the results of `liftB`. Keeps neither of them alive.
struct LiftedFunctions final : ModuleState {
  std::unordered_map<const FunctionBody*, std::pair<Weak<FunctionBody>, Weak<FunctionBody>>> known;
};

}  // namespace

AnyBehavior BehaviorNode::zipMapSwitchB(NodeFunction function) {
  return LkReactive::argTupleB({AnyBehavior(this), mapSwitchB(std::move(function))});
}

namespace LkReactive {

AnyBehavior argTupleB(const Values& inputs, bool autoClose) {
  if (inputs.size() == 1) {
    auto* behavior = inputs[0].as<BehaviorNode>();
    if (!behavior) return constantB(inputs[0]);
    const bool isEnding = behavior->hasBeenOrWillBeClosed() && !behavior->isDone();
    return isEnding ? constantB(behavior->packedNow()) : behavior->relayB(autoClose);
  }
  for (const Value& input : inputs)
    if (auto* behavior = input.as<BehaviorNode>())
      if (behavior->isDone() && behavior->isErrorNow()) return AnyBehavior(behavior);
  Behavior result = connectInputs(make<TupleNode>(inputs));
  if (autoClose)
    for (const Value& input : inputs) {
      auto* behavior = input.as<BehaviorNode>();
      if (behavior && result->isDone()) behavior->close();
      if (behavior && !result->isDone()) result->addCloseTarget(behavior, true);
    }
  return result;
}

AnyBehavior callB(NodeFunction function, const Values& inputs) {
  return connectInputs(make<CallNode>(std::move(function).as("callB"), inputs));
}

AnyBehavior callB(const AnyBehavior& function, const Values& inputs) {
  Values all{function};
  all.append(inputs);
  return callB([](const Function& call, Args values) { return call(values); }, all);
}

Function liftB(const Function& function) {
  auto& known = Universe::current().state<LiftedFunctions>().known;
  auto found = known.find(function.body());
  if (found != known.end())
    if (auto lifted = found->second.second.lock()) return Function(lifted);
  std::erase_if(known, [](const auto& entry) { return !entry.second.second; });
  Function lifted([function](Args inputs) { return Value(dataCallB(function, Values(inputs))); });
  known[function.body()] = {function.body(), lifted.body()};
  known[lifted.body()] = {lifted.body(), lifted.body()};
  return lifted;
}

Table lift(const Table& functions) {
  Table result = functions.copy();
  for (auto [key, value] : functions)
    if (key.isText() && key.text().ends_with('B')) result.set(key, liftB(value.function()));
  return result;
}

Behavior<Table> tableB(const Table& pattern) {
  Values behaviors;
  Pattern compiled(pattern, behaviors);
  if (behaviors.empty()) return constantB(compiled.fill({}));
  Behavior result = dataCallB(
      [compiled = std::move(compiled)](Args values) { return compiled.fill(values); }, behaviors);
  for (const Value& behavior : behaviors) result->addCloseTarget(behavior.as<BehaviorNode>(), true);
  return Behavior<Table>(result);
}

}  // namespace LkReactive

}  // namespace talvo
