#pragma once

// Values that change and streams of occurrences, and what can be made of them.
//
// A *behaviour* always holds a current value and sends it on when it changes. An *event* sends
// occurrences and holds nothing. Both are nodes of one graph per thread, both can send errors, and
// both may end. Operators make new nodes of nodes: names ending in E give an event, names ending in
// B a behaviour.
//
//   Variable<std::string> user("Ada");
//   Behavior<std::string> greeting = user->mapB([](std::string name) { return "Hello " + name; });
//   Behavior shown = greeting->onDataB([](std::string_view text) { show(text); });  // Hello Ada
//   user->set("Grace");                                                             // Hello Grace
//
// A behaviour says what it holds, unless it is unknown as yet, or in error. A callback that can't
// take that doesn't compile. AnyBehavior says nothing; `Behavior<Table>(any)` takes your word.
//
// Each input (a post, a set, a close) reaches all that depends on it before the next one is taken,
// and every node sends at most once for it: a node that combines several others sees all of them
// new or all of them old. What is posted, set or closed from inside a callback waits for its turn.
//
// `Event` and `Behavior` are references, as cheap to copy as a pointer. A chain that ends in a sink
// (onDataE, onErrorE, onDoneE, onDataB) lives as long as its source. Any other node lives while
// somebody holds it or a node made of it; then it goes, without being closed. A callback may
// capture nodes, even its own: nodes that only hold one another go as well (see Holder.h).
//
// Closing a node ends it and all that depends on it alone. Its inputs stay open, except for the
// operators named `closing...`. An event closes itself when it ends; a behaviour stays open and
// keeps its last value.

#include <functional>
#include <span>

#include "core/Takes.h"
#include "core/WeakRegistry.h"
#include "reactive/KeptValue.h"
#include "reactive/NodeFunction.h"
#include "reactive/NodeGraph.h"

namespace talvo {

class ReactiveEngine;
class Node;
class BehaviorNode;
class SourceNode;
class VariableNode;

using Event = NodeRef<Node>;  // any node, also a behaviour
template <class... T>
class Behavior;
using AnyBehavior = Behavior<>;
using SourceEvent = NodeRef<SourceNode>;
using VariableBehavior = NodeRef<VariableNode>;

template <>
class Behavior<> : public NodeRef<BehaviorNode> {
 public:
  using NodeRef::NodeRef;
  Behavior() noexcept = default;
  Behavior(const NodeRef<BehaviorNode>& node) : NodeRef(node) {}
};
template <class T>
Behavior(const T& untyped) -> Behavior<>;

namespace detail {

template <class R>
struct HeldFor {
  using Type = std::conditional_t<std::is_void_v<R> || std::is_convertible_v<R, Outcome> ||
                                      !std::is_convertible_v<R, Value>,
                                  AnyBehavior, Behavior<Declared<R>>>;
};
template <>
struct HeldFor<void> {
  using Type = AnyBehavior;
};
template <class R>
struct FollowedFor {
  using Type = AnyBehavior;
};
template <class... T>
struct FollowedFor<Behavior<T...>> {
  using Type = Behavior<T...>;
};

}  // namespace detail

/// The behaviour of what a function returns, and of what the behaviours hold that it returns.
template <class F>
using BehaviorBy = typename detail::HeldFor<std::remove_cvref_t<ResultOf<F>>>::Type;
template <class F>
using BehaviorFollowing = typename detail::FollowedFor<std::remove_cvref_t<ResultOf<F>>>::Type;

/// How long to wait: a number of seconds, or until the thread's next batch of deferred work.
class Delay {
 public:
  constexpr Delay(double seconds) noexcept : seconds_(seconds) {}
  static constexpr Delay later() noexcept {
    Delay delay(0);
    delay.isLater_ = true;
    return delay;
  }
  constexpr bool isLater() const noexcept { return isLater_; }
  constexpr double seconds() const noexcept { return seconds_; }

 private:
  double seconds_;
  bool isLater_ = false;
};

/// What every node offers. On a behaviour these act on its changes, not on its current value.
class Node : public GraphNode {
 public:
  /// Whether the node has ended: by itself, with its inputs, or because it was closed.
  bool isDone() const noexcept { return NodeGraph::isDone(*this); }

  // Mapping and filtering. Errors pass unless the text says otherwise. A function that fails makes
  // an error of its value.

  Event mapE(NodeFunction function);
  Event closingMapE(NodeFunction function);
  /// The values for which the predicate gives neither false nor nothing.
  Event filterE(NodeFunction predicate);
  Event skipErrorsE();
  /// The function gets errors too, as an Outcome; and can give some.
  Event rawMapE(StatusFunction function);

  /// A behaviour of the last value or error that this node sent.
  AnyBehavior holdB(Packed initial = {});
  AnyBehavior closingHoldB(Packed initial = {});

  // Handing out.

  /// Passes everything on; whoever gets it may close it without closing this node. With `autoClose`
  /// this node closes together with the last relay made so.
  Event relayE(bool autoClose = false);
  /// A relay that ignores being closed.
  Event noCloseRelayE();

  // Sinks. They pass on what they get. A callback that fails harms nobody; in debug mode the
  // console tells. Once the sink is closed it isn't called any more.

  Event onDataE(NodeFunction callback);
  /// Called with the message.
  Event onErrorE(NodeFunction callback);
  /// Called once; at once if this node has ended.
  Event onDoneE(NodeFunction callback);
  /// Keeps this node, without any other owner, until it ends; then closes it.
  void runUntilDone();

  // Shaping a stream.

  /// The given value in place of each.
  Event constantE(Packed value = {});
  /// Ends after so many values and errors.
  Event takeE(double count);
  /// Ends after the first error.
  Event endAfterErrorE();
  /// The function gets the state and the values; the first value that it gives is the next state.
  Event accumulateE(NodeFunction function, Value state);
  /// Starts with the state and the further values.
  AnyBehavior accumulateB(NodeFunction function, Value state, const Values& further = {});
  /// What either node sends; if both do at once, what this one sends.
  Event mergeE(const Event& other);

  /// The first value at once, which begins a quiet period; of the values that come during one, only
  /// the last, when it ends. `startsQuiet` begins with such a period. An error passes at once and
  /// ends it.
  Event calmE(Delay delay, bool startsQuiet = false);

  /// Follows the node that the function gives for the latest value, and closes the one before.
  Event mapSwitchE(NodeFunction function);
  Event closingMapSwitchE(NodeFunction function);

  /// Tells the hook, or the console, in a line of text whatever this node sends.
  void setDebugHook(std::string name, std::function<void(std::string_view line)> hook = {});
  void removeDebugHook() noexcept { debugHook_ = nullptr; }
  std::string toText() const override { return "LkReactive: " + std::string(className()); }

  // The rest is for kinds of nodes; see ReactiveEngine.h, which also has what is inline.

  explicit Node(NodeFunction function = {}, bool isSink = false);

 protected:
  /// A predecessor ended.
  virtual void receiveEnd();
  /// A value or an error arrived.
  inline virtual void receive(const Packed& value, Node& from);
  /// The node's turn has come, for which it was scheduled.
  virtual void run() {}
  /// Sends a value or an error.
  inline virtual void emit(Packed value);
  /// The node has ended: let go of what only a live one needs.
  virtual void onEnd() noexcept;
  void onClose() override;
  void dissolve() noexcept override;

  ReactiveEngine& engine_;
  NodeFunction function_;

 private:
  friend class ReactiveEngine;
  friend class AutoClose;
  uint64_t sentAt_ = 0;
  std::unique_ptr<std::function<void(const Packed* value)>> debugHook_;  // null for the end
  uint32_t autoClosingRelays_ = 0;
  bool isScheduled_ = false;
  bool runsUntilDone_ = false;

 protected:
  bool closesWhenDone_ = true;
};

class BehaviorNode : public Node {
 public:
  /// The current value, the first if there are several; in error, an error object.
  Value valueNow() const { return current_.look().first(); }
  Values valuesNow() const { return Values(current_.look().values()); }
  bool isErrorNow() const noexcept { return current_.look().isError(); }
  /// The message of the current error; else empty.
  std::string errorNow() const { return std::string(current_.look().message()); }
  /// All of the current value, to hand on as it is.
  Packed packedNow() const { return current_.get(); }
  /// Whether this closes itself when it ends. At first it doesn't.
  void setCloseWhenDone(bool close) noexcept { closesWhenDone_ = close; }

  // Each of these starts from the current value. A function that fails on the current value fails
  // the call; what fails later becomes an error of the result.

  AnyBehavior mapB(NodeFunction function);
  template <Callback F>
  BehaviorBy<F> mapB(F function) {
    return BehaviorBy<F>(mapB(NodeFunction(std::move(function))));
  }
  AnyBehavior closingMapB(NodeFunction function);
  AnyBehavior rawMapB(StatusFunction function);
  /// The last value that passed the predicate, or the last error.
  AnyBehavior filterB(NodeFunction predicate, Packed initial = {});
  /// The last value that was no error.
  AnyBehavior skipErrorsB(Packed initial = {});
  /// A method of the object that this holds: `user->mcallB(&LkUser::name)`. An absent or false
  /// value stays as it is, or becomes `otherwise`.
  template <class Method>
  AnyBehavior mcallB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// A field of the table that this holds.
  AnyBehavior propertyB(std::string_view field, std::optional<Value> otherwise = std::nullopt);
  /// Whether this holds neither false nor nothing.
  AnyBehavior toBooleanB();

  /// As `calmE`, starting with the current value.
  AnyBehavior calmB(Delay delay, bool startsQuiet = false);

  AnyBehavior relayB(bool autoClose = false);
  AnyBehavior noCloseRelayB();
  /// This behaviour itself.
  AnyBehavior relayForAutoCloseB() { return AnyBehavior(this); }

  /// Calls with the current value at once, and then with each later one.
  AnyBehavior onDataB(NodeFunction callback);

  /// Follows the behaviour that the function gives for the current value, and closes the one
  /// before.
  AnyBehavior mapSwitchB(NodeFunction function);
  template <Callback F>
  BehaviorFollowing<F> mapSwitchB(F function) {
    return BehaviorFollowing<F>(mapSwitchB(NodeFunction(std::move(function))));
  }
  AnyBehavior closingMapSwitchB(NodeFunction function);
  /// Follows what a method of the object that this holds gives.
  template <class Method>
  AnyBehavior mcallSwitchB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// This behaviour's value, and behind it those of `mapSwitchB`.
  AnyBehavior zipMapSwitchB(NodeFunction function);

  explicit BehaviorNode(Packed initial, NodeFunction function = {}, bool isSink = false);

 protected:
  void dissolve() noexcept override;
  inline void receive(const Packed& value, Node& from) override;
  /// Holds the value, and sends it if it is a new one.
  inline void emit(Packed value) override;

  KeptValue current_;

 private:
  friend class ReactiveEngine;
};

class SourceNode final : public Node {
 public:
  void post(Packed value = {});
  void postError(const Value& message) { post(LkRPackedValues::error(message)); }
  std::string_view className() const noexcept override { return "sourceE"; }
};

/// Holds a new value at once, also while an earlier one is still on its way.
class VariableNode final : public BehaviorNode {
 public:
  using BehaviorNode::BehaviorNode;
  void set(Packed value = {});
  void setError(const Value& message) { set(LkRPackedValues::error(message)); }
  std::string_view className() const noexcept override { return "variableB"; }
};

/// A behaviour that holds values of these types; see Node and BehaviorNode for what it offers. What
/// isn't here is a call away: `(*behavior).addCloseAction(...)`.
template <class... T>
class Behavior : public AnyBehavior {
 public:
  Behavior() noexcept = default;
  Behavior(std::nullptr_t) noexcept {}
  explicit Behavior(std::same_as<AnyBehavior> auto behavior) : AnyBehavior(std::move(behavior)) {}
  explicit Behavior(const VariableBehavior& behavior) : AnyBehavior(behavior) {}
  template <class... U>
  requires(sizeof...(U) > 0 && detail::kTakesAll<std::tuple<T...>, U...>)
      Behavior(const Behavior<U...>& behavior)
      : AnyBehavior(static_cast<const AnyBehavior&>(behavior)) {}

  const Behavior* operator->() const noexcept { return this; }

  // With callbacks that take the values.

  template <Takes<T...> F>
  BehaviorBy<F> mapB(F function) const {
    return get()->mapB(std::move(function));
  }
  template <Takes<T...> F>
  BehaviorBy<F> closingMapB(F function) const {
    return BehaviorBy<F>(get()->closingMapB(std::move(function)));
  }
  template <Takes<T...> F>
  BehaviorFollowing<F> mapSwitchB(F function) const {
    return get()->mapSwitchB(std::move(function));
  }
  template <Takes<T...> F>
  BehaviorFollowing<F> closingMapSwitchB(F function) const {
    return BehaviorFollowing<F>(get()->closingMapSwitchB(std::move(function)));
  }
  template <Takes<T...> F>
  Behavior filterB(F predicate, Packed initial = {}) const {
    return Behavior(get()->filterB(std::move(predicate), std::move(initial)));
  }
  template <Takes<T...> F>
  Behavior onDataB(F callback) const {
    return Behavior(get()->onDataB(std::move(callback)));
  }
  template <Takes<T...> F>
  Event mapE(F function) const {
    return get()->mapE(std::move(function));
  }
  template <Takes<T...> F>
  Event filterE(F predicate) const {
    return get()->filterE(std::move(predicate));
  }
  template <Takes<T...> F>
  Event onDataE(F callback) const {
    return get()->onDataE(std::move(callback));
  }

  // The same values.

  Behavior skipErrorsB(Packed initial = {}) const {
    return Behavior(get()->skipErrorsB(std::move(initial)));
  }
  Behavior calmB(Delay delay, bool startsQuiet = false) const {
    return Behavior(get()->calmB(delay, startsQuiet));
  }
  Behavior relayB(bool autoClose = false) const { return Behavior(get()->relayB(autoClose)); }
  Behavior noCloseRelayB() const { return Behavior(get()->noCloseRelayB()); }

  Behavior<bool> toBooleanB() const { return Behavior<bool>(get()->toBooleanB()); }
  Value valueNow() const { return get()->valueNow(); }
  Values valuesNow() const { return get()->valuesNow(); }
  Packed packedNow() const { return get()->packedNow(); }
  bool isErrorNow() const noexcept { return get()->isErrorNow(); }
  std::string errorNow() const { return get()->errorNow(); }
  bool isDone() const noexcept { return get()->isDone(); }
  void runUntilDone() const { get()->runUntilDone(); }
  void close() const { get()->close(); }
};
template <class... T>
struct Parameter<Behavior<T...>> : Parameter<NodeRef<BehaviorNode>> {
  static Behavior<T...> read(const Value& value) {
    return Behavior<T...>(AnyBehavior(value.as<BehaviorNode>()));
  }
};

/// A behaviour that holds what it is given.
template <class... T>
class Variable : public Behavior<T...> {
 public:
  /// Without any value as yet.
  Variable();
  explicit Variable(const T&... values);
  const Variable* operator->() const noexcept { return this; }
  void set(const T&... values) const { node().set({Value(values)...}); }
  void setError(const Value& message) const { node().setError(message); }

 private:
  VariableNode& node() const noexcept { return static_cast<VariableNode&>(*this->get()); }
};

namespace LkReactive {

// What a function may give in place of a value.
inline constexpr Marker SAME = Marker::same;
inline constexpr Marker SKIP = Marker::skip;
inline constexpr Marker DONE = Marker::done;

SourceEvent sourceE();
/// An event that has ended.
Event zeroE();
VariableBehavior variableB(Packed initial = {});
/// A behaviour that has ended, and keeps its value.
AnyBehavior constantB(Packed value = {});
AnyBehavior constantErrorB(const Value& message);

/// Sends true whenever any of the nodes sent a value or an error.
Event anyE(std::span<const Event> nodes);
inline Event anyE(std::initializer_list<Event> nodes) {
  return anyE(std::span(nodes.begin(), nodes.size()));
}

// Combining behaviours. Among the inputs may be plain values too: argTupleB({width, 7, height}).
// Each input counts with its first value, the last one with all of its values.

/// The inputs' values, or the first error among them. With `autoClose` the inputs close together
/// with the result, unless they have other such relays.
AnyBehavior argTupleB(const Values& inputs, bool autoClose = false);
/// The function over the inputs' values. An input's error is given to the function as a value.
AnyBehavior callB(NodeFunction function, const Values& inputs);
AnyBehavior callB(const AnyBehavior& function, const Values& inputs);
/// The function over the inputs' values. Where it gives behaviours, the result follows them, and
/// closes them when it moves on. An input's error becomes the result's.
AnyBehavior dataCallB(NodeFunction function, const Values& inputs);
AnyBehavior dataCallB(const AnyBehavior& function, const Values& inputs);
template <class... T, Takes<T...> F>
auto dataCallB(F function, const Behavior<T>&... inputs) {
  using R = std::remove_cvref_t<ResultOf<F>>;
  constexpr bool kFollows = std::derived_from<R, AnyBehavior>;
  using Result = std::conditional_t<kFollows, R, typename detail::HeldFor<R>::Type>;
  return Result(dataCallB(NodeFunction(std::move(function)), Values{Value(inputs)...}));
}
/// The function made into one that takes behaviours and gives `dataCallB` over them.
Function liftB(const Function& function);
/// A copy of the table in which the functions under names ending in "B" are lifted.
Table lift(const Table& functions);
/// Copies of the template in which each behaviour, at any depth, is replaced by its current value.
/// Closing the result closes them.
AnyBehavior tableB(const Table& pattern);

/// The behaviour that is cached under the key, unless it, or the object that it holds, has been
/// closed, or `isValid` refuses its value; then it leaves the cache.
template <class Key>
AnyBehavior fetchCachedBehavior(WeakRegistry<Key, BehaviorNode>& cache, const Key& key,
                                const std::function<bool(const Value&)>& isValid = nullptr);

/// Whether the value is a node that has not been closed.
bool isEventNode(const Value& value) noexcept;
/// Whether it is one, and a behaviour.
bool isBehavior(const Value& value) noexcept;

}  // namespace LkReactive

namespace detail {

/// An object, or the false or absent value in its place.
template <class T>
struct ObjectOrNone {
  Ref<T> object;
  Value none;
};

template <class R, class T, class F>
NodeFunction callMethod(R T::*method, F otherwise) {
  return [method, otherwise](const ObjectOrNone<T>& value) -> Reaction {
    if (!value.object) return otherwise(value.none);
    return std::invoke(method, *value.object);
  };
}

}  // namespace detail

template <class T>
struct Parameter<detail::ObjectOrNone<T>> {
  static constexpr std::string_view name = "object";
  static bool fits(const Value& value) { return !value.isTrue() || value.as<T>(); }
  static detail::ObjectOrNone<T> read(const Value& value) { return {Ref<T>(value.as<T>()), value}; }
};

template <class... T>
Variable<T...>::Variable() : Behavior<T...>(LkReactive::variableB()) {}
template <class... T>
Variable<T...>::Variable(const T&... values)
    : Behavior<T...>(LkReactive::variableB({Value(values)...})) {}

template <class Key>
AnyBehavior LkReactive::fetchCachedBehavior(WeakRegistry<Key, BehaviorNode>& cache, const Key& key,
                                            const std::function<bool(const Value&)>& isValid) {
  const Behavior found = cache.find(key);
  if (!found) return found;
  const Value now = found->valueNow();
  const auto* object = now.as<Closeable>();
  if ((!object || !object->hasBeenOrWillBeClosed()) && (!isValid || isValid(now))) return found;
  cache.erase(key);
  return {};
}

template <class Method>
AnyBehavior BehaviorNode::mcallB(Method method, std::optional<Value> otherwise) {
  return mapB(detail::callMethod(
      method, [otherwise](const Value& value) -> Value { return otherwise ? *otherwise : value; }));
}
template <class Method>
AnyBehavior BehaviorNode::mcallSwitchB(Method method, std::optional<Value> otherwise) {
  return mapSwitchB(detail::callMethod(method, [otherwise](const Value& value) -> Value {
    return LkReactive::constantB(otherwise ? *otherwise : value);
  }));
}

}  // namespace talvo
