#pragma once

// Behaviours (values that change) and events (streams of occurrences), and the operators that
// derive new ones from them.
//
// A *behaviour* always has a current value, and sends each new value when it changes. An *event*
// sends occurrences and stores nothing. Both are nodes of one graph per thread, both can also send
// errors, and both can end. Operators create new nodes from existing ones. The names of operators
// that return an event end in E, those that return a behaviour in B.
//
//   Variable<std::string> user("Ada");
//   Behavior<std::string> greeting = user->mapB([](std::string name) { return "Hello " + name; });
//   Behavior shown = greeting->onDataB([](std::string_view text) { show(text); });  // Hello Ada
//   user->set("Grace");                                                             // Hello Grace
//
// The type of a behaviour names the type of its value, although the value may also be unknown or an
// error. A callback that can't accept this type doesn't compile.
//
// Write `Behavior<T>` wherever the type of the value is known. T is `std::optional<...>` if
// callbacks also have to handle an absent value, and `Value` only if the value can have several
// types, such as any field of a document. `AnyBehavior` is for code that handles all behaviours
// alike: operators, models and scripts. `Behavior<Table>(any)` converts one without a check.
//
// Each input (a post, a set or a close) reaches all nodes that depend on it before the next input
// is processed, and each node sends at most once for an input. So a node that combines several
// others never sees some of them updated and others not. If a callback posts, sets or closes
// something, that input waits for its turn.
//
// `Event` and `Behavior` are references, as cheap to copy as a pointer. A chain that ends in a sink
// (onDataE, onErrorE, onDoneE or onDataB) lives as long as its source. Every other node lives while
// something refers to it or to a node derived from it. After that it is destroyed without being
// closed. A callback may capture nodes, even its own: nodes that only refer to one another are
// destroyed too (see HandleHolder.h).
//
// Closing a node ends it, and with it all nodes that depend on nothing else. It doesn't close the
// node's inputs, unless the operator's name begins with `closing`. An event closes itself when it
// ends. A behaviour that has ended stays open and keeps its last value.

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

using Event = NodeRef<Node>;  // refers to any node, also to a behaviour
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

/// The type of behaviour that `mapB` and similar operators return for the function F.
template <class F>
using BehaviorBy = typename detail::HeldFor<std::remove_cvref_t<ResultOf<F>>>::Type;
/// The type of behaviour that `mapSwitchB` returns for the function F, which returns behaviours.
template <class F>
using BehaviorFollowing = typename detail::FollowedFor<std::remove_cvref_t<ResultOf<F>>>::Type;

/// A time to wait: a number of seconds, or until the thread's next batch of deferred work.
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

/// The functions of all nodes. For a behaviour, they process its changes but not its current value.
class Node : public GraphNode {
 public:
  /// Whether the node has ended: by itself, because its inputs have ended, or because it was
  /// closed.
  bool isDone() const noexcept { return NodeGraph::isDone(*this); }

  // Mapping and filtering. Errors are passed on, unless the description says otherwise. If a
  // function throws, the new node sends an error instead of the value.

  /// Returns an event that sends the results of calling `function` with each value.
  Event mapE(NodeFunction function);
  Event closingMapE(NodeFunction function);
  /// Returns an event that sends only the values for which `predicate` returns neither false nor an
  /// absent value.
  Event filterE(NodeFunction predicate);
  /// Returns an event that sends the values but not the errors.
  Event skipErrorsE();
  /// Returns an event that sends the results of calling `function` with each value and each error.
  /// The function can return an Outcome.
  Event rawMapE(StatusFunction function);

  /// Returns a behaviour that holds the last value or error that this node has sent. It starts with
  /// `initial`.
  AnyBehavior holdB(Packed initial = {});
  AnyBehavior closingHoldB(Packed initial = {});

  // Giving other code access to a node.

  /// Returns an event that sends everything that this node sends. Closing it doesn't close this
  /// node. With `autoClose`, this node closes when the last of its relays with `autoClose` has been
  /// closed.
  Event relayE(bool autoClose = false);
  /// Returns an event that sends everything that this node sends. Closing the returned event has no
  /// effect.
  Event noCloseRelayE();

  // Sinks. They call a callback, and also send on what they receive. An exception in the callback
  // is only printed to the console: the first time, or in debug mode each time. After a sink has
  // been closed, its callback is no longer called.

  /// Calls `callback` with each value that is sent from now on. For a behaviour's current value
  /// too, use `onDataB`.
  Event onDataE(NodeFunction callback);
  /// Calls `callback` with the message of each error.
  Event onErrorE(NodeFunction callback);
  /// Calls `callback` once, when this node ends. If it has already ended, calls it immediately.
  Event onDoneE(NodeFunction callback);
  /// Keeps this node alive until it ends, and then closes it. The caller needn't keep the node.
  void runUntilDone();

  // Changing a stream. Errors are passed on, unless the description says otherwise.

  /// Returns an event that sends `value` in place of each value.
  Event constantE(Packed value = {});
  /// Returns an event that sends the first `count` values and errors, and then ends. Raises an
  /// Error if `count` isn't positive.
  Event takeE(double count);
  /// Returns an event that sends everything up to the first error, including that, and then ends.
  Event endAfterErrorE();
  /// Returns an event that sends the results of calling `function` with the current state and each
  /// value. The first value of a result becomes the new state. `state` is the initial one.
  Event accumulateE(NodeFunction function, Value state);
  /// Returns a behaviour that holds the results of calling `function` with the current state and
  /// each value; see `accumulateE`. Its initial values are `state` and those in `further`.
  AnyBehavior accumulateB(NodeFunction function, Value state, const Values& further = {});
  /// Returns an event that sends what either of the two nodes sends. If both send for the same
  /// input, only the value of this node is sent.
  Event mergeE(const Event& other);

  /// Limits how often values are sent. The first value is sent immediately and begins a quiet
  /// period of length `delay`. Of the values that arrive during the period, only the last is sent,
  /// when the period ends; it begins the next period. An error is sent immediately and ends the
  /// period; a value that was waiting is dropped. With `startsQuiet`, a quiet period begins right
  /// away.
  Event calmE(Delay delay, bool startsQuiet = false);

  /// Returns an event that switches between nodes: `function` is called with each value of this
  /// node and returns another node, and the event sends what the latest of these nodes sends. If
  /// that is a behaviour, its current value is sent first. Each of these nodes is closed when the
  /// next one replaces it.
  Event mapSwitchE(NodeFunction function);
  Event closingMapSwitchE(NodeFunction function);

  /// Calls `hook` with a line of text for each value, error or end that this node sends. The line
  /// contains `name`. Without a hook, it is printed to the console.
  void setDebugHook(std::string name, std::function<void(std::string_view line)> hook = {});
  void removeDebugHook() noexcept { debugHook_ = nullptr; }
  std::string toText() const override { return "LkReactive: " + std::string(className()); }

  // The rest is for code that defines kinds of nodes. See ReactiveEngine.h, which also contains the
  // inline functions.

  explicit Node(NodeFunction function = {}, bool isSink = false);

 protected:
  /// Called when a predecessor has ended.
  virtual void receiveEnd();
  /// Called when a predecessor has sent a value or an error.
  inline virtual void receive(const Packed& value, Node& from);
  /// Called after ReactiveEngine::schedule, when all inputs have their final state.
  virtual void run() {}
  /// Sends a value or an error to the successors.
  inline virtual void emit(Packed value);
  /// Called when the node has ended: release everything that only an active node needs.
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

/// A node that has a current value.
class BehaviorNode : public Node {
 public:
  /// The first of the current values. If the behaviour is in error, an object that represents the
  /// error.
  Value valueNow() const { return current_.peek().first(); }
  Values valuesNow() const { return Values(current_.peek().values()); }
  bool isErrorNow() const noexcept { return current_.peek().isError(); }
  /// The message of the current error; an empty text if there is none.
  std::string errorNow() const { return std::string(current_.peek().message()); }
  /// The complete current value, including an error, in the form that other nodes accept.
  Packed packedNow() const { return current_.get(); }
  /// Sets whether this behaviour closes itself when it ends. By default it doesn't.
  void setCloseWhenDone(bool close) noexcept { closesWhenDone_ = close; }

  // Each of these functions returns a behaviour that is computed from this one, beginning with the
  // current value. If the given function throws for the current value, the call throws. If it
  // throws later, the new behaviour gets an error.

  AnyBehavior mapB(NodeFunction function);
  template <Callback F>
  BehaviorBy<F> mapB(F function) {
    return BehaviorBy<F>(mapB(NodeFunction(std::move(function))));
  }
  AnyBehavior closingMapB(NodeFunction function);
  AnyBehavior rawMapB(StatusFunction function);
  /// Returns a behaviour that holds the last value for which `predicate` returned neither false nor
  /// an absent value, or the last error. It starts with `initial` if the current value doesn't
  /// qualify.
  AnyBehavior filterB(NodeFunction predicate, Packed initial = {});
  /// Returns a behaviour that holds the last value that wasn't an error. It starts with `initial`
  /// if this is in error now.
  AnyBehavior skipErrorsB(Packed initial = {});
  /// Returns a behaviour that holds the result of calling a method of the object that this
  /// behaviour holds: `user->mcallB(&LkUser::name)`. If this behaviour holds false or an absent
  /// value instead of an object, the result is `otherwise`, or that same value if `otherwise` isn't
  /// given.
  template <class Method>
  AnyBehavior mcallB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// Returns a behaviour that holds a field of this behaviour's table. `otherwise` works as in
  /// `mcallB`.
  AnyBehavior propertyB(std::string_view field, std::optional<Value> otherwise = std::nullopt);
  /// Returns a behaviour that holds false while the value of this one is false or absent, otherwise
  /// true, also for an unknown value. Errors are passed on.
  Behavior<bool> toBooleanB();

  /// Returns a behaviour that follows this one, but changes less often; `calmE` describes how. It
  /// starts with the current value.
  AnyBehavior calmB(Delay delay, bool startsQuiet = false);

  /// Returns a behaviour that always holds the value of this one. Closing the returned behaviour
  /// doesn't close this one. For `autoClose`, see `relayE`.
  AnyBehavior relayB(bool autoClose = false);
  /// Returns a behaviour that always holds the value of this one. Closing the returned behaviour
  /// has no effect.
  AnyBehavior noCloseRelayB();
  /// Returns this behaviour itself.
  AnyBehavior relayForAutoCloseB() { return AnyBehavior(this); }

  /// Calls `callback` with the current value immediately, and later with each new value, but not
  /// with errors. If the first call throws, so does this function. Later exceptions are ignored.
  AnyBehavior onDataB(NodeFunction callback);

  /// Returns a behaviour that switches between others: `function` is called with each value,
  /// beginning with the current one, and returns another behaviour. The result holds the value of
  /// the latest of these. Each of these is closed when the next one replaces it.
  AnyBehavior mapSwitchB(NodeFunction function);
  template <Callback F>
  BehaviorFollowing<F> mapSwitchB(F function) {
    return BehaviorFollowing<F>(mapSwitchB(NodeFunction(std::move(function))));
  }
  AnyBehavior closingMapSwitchB(NodeFunction function);
  /// Calls a method of the object that this behaviour holds. The method returns another behaviour,
  /// and the result always holds the value of that one. When this behaviour gets another object,
  /// the method is called again. `otherwise` works as in `mcallB`.
  template <class Method>
  AnyBehavior mcallSwitchB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// Returns a behaviour that holds this one's value, followed by the values of
  /// `mapSwitchB(function)`.
  AnyBehavior zipMapSwitchB(NodeFunction function);

  explicit BehaviorNode(Packed initial, NodeFunction function = {}, bool isSink = false);

 protected:
  void dissolve() noexcept override;
  inline void receive(const Packed& value, Node& from) override;
  /// Stores the value. Sends it if it differs from the previous one.
  inline void emit(Packed value) override;

  KeptValue current_;

 private:
  friend class ReactiveEngine;
};

/// An event that sends what is posted to it.
class SourceNode final : public Node {
 public:
  void post(Packed value = {});
  void postError(const Value& message) { post(LkRPackedValues::error(message)); }
  std::string_view className() const noexcept override { return "sourceE"; }
};

/// A behaviour whose value is set from outside. `valueNow` returns the new value immediately, even
/// if an earlier one is still being sent.
class VariableNode final : public BehaviorNode {
 public:
  using BehaviorNode::BehaviorNode;
  void set(Packed value = {});
  void setError(const Value& message) { set(LkRPackedValues::error(message)); }
  std::string_view className() const noexcept override { return "variableB"; }
};

/// A reference to a behaviour whose values have these types. It has the most important functions of
/// Node and BehaviorNode. To call any other, write `(*behavior).addCloseAction(...)`.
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

  // Functions that take callbacks. A callback must accept the types of the values.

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

  // Functions that return a behaviour with values of the same types.

  Behavior skipErrorsB(Packed initial = {}) const {
    return Behavior(get()->skipErrorsB(std::move(initial)));
  }
  Behavior calmB(Delay delay, bool startsQuiet = false) const {
    return Behavior(get()->calmB(delay, startsQuiet));
  }
  Behavior relayB(bool autoClose = false) const { return Behavior(get()->relayB(autoClose)); }
  Behavior noCloseRelayB() const { return Behavior(get()->noCloseRelayB()); }

  Behavior<bool> toBooleanB() const { return get()->toBooleanB(); }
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

/// A behaviour whose value is set from outside.
template <class... T>
class Variable : public Behavior<T...> {
 public:
  /// Creates a behaviour without any value.
  Variable();
  explicit Variable(const T&... values);
  const Variable* operator->() const noexcept { return this; }
  void set(const T&... values) const { node().set({Value(values)...}); }
  void setError(const Value& message) const { node().setError(message); }

 private:
  VariableNode& node() const noexcept { return static_cast<VariableNode&>(*this->get()); }
};

namespace LkReactive {

// What a function can return instead of a value.
inline constexpr Marker SAME = Marker::same;
inline constexpr Marker SKIP = Marker::skip;
inline constexpr Marker DONE = Marker::done;

/// Creates an event that sends what is posted to it.
SourceEvent sourceE();
/// Returns an event that has already ended.
Event zeroE();
/// Creates a behaviour whose value is set from outside.
VariableBehavior variableB(Packed initial = {});
/// Returns a behaviour that has already ended, and keeps its value.
AnyBehavior constantB(Packed value = {});
template <std::convertible_to<Value> T>
Behavior<Declared<T>> constantB(T value) {
  return Behavior<Declared<T>>(constantB(Packed(value)));
}
AnyBehavior constantErrorB(const Value& message);

/// Returns an event that sends `true` whenever any of the nodes has sent a value or an error.
Event anyE(std::span<const Event> nodes);
inline Event anyE(std::initializer_list<Event> nodes) {
  return anyE(std::span(nodes.begin(), nodes.size()));
}

// Combining behaviours. The inputs can include plain values: argTupleB({width, 7, height}). Of each
// input only the first value is used, but of the last input all values.

/// Returns a behaviour that holds the values of all inputs. If any input is in error, it holds the
/// first such error. With `autoClose`, closing the result also closes the inputs. (A single input
/// stays open while it has other relays with `autoClose`.)
AnyBehavior argTupleB(const Values& inputs, bool autoClose = false);
/// Returns a behaviour that holds the result of calling `function` with the inputs' values. If an
/// input is in error, the function gets the error as a value.
AnyBehavior callB(NodeFunction function, const Values& inputs);
AnyBehavior callB(const AnyBehavior& function, const Values& inputs);
/// Returns a behaviour that holds the result of calling `function` with the inputs' values. If the
/// function returns behaviours, the result holds their values, and closes them when the function
/// returns others. If an input is in error, the result gets that error.
AnyBehavior dataCallB(NodeFunction function, const Values& inputs);
AnyBehavior dataCallB(const AnyBehavior& function, const Values& inputs);
template <class... T, Takes<T...> F>
auto dataCallB(F function, const Behavior<T>&... inputs) {
  using R = std::remove_cvref_t<ResultOf<F>>;
  constexpr bool kFollows = std::derived_from<R, AnyBehavior>;
  using Result = std::conditional_t<kFollows, R, typename detail::HeldFor<R>::Type>;
  return Result(dataCallB(NodeFunction(std::move(function)), Values{Value(inputs)...}));
}
/// Returns a function that takes behaviours, and returns `dataCallB` of `function` with them.
Function liftB(const Function& function);
/// Returns a copy of a table of functions, in which `liftB` is applied to all functions whose names
/// end in "B".
Table lift(const Table& functions);
/// Returns a behaviour that holds a copy of the table in which each behaviour, at any depth, is
/// replaced by its current value. Closing the result closes these behaviours. Raises an Error if
/// the table contains an event or a promise.
Behavior<Table> tableB(const Table& pattern);

/// Returns the behaviour that is cached under the key. Returns null, and removes it from the cache,
/// if the behaviour or the object that it holds has been closed, or if `isValid` returns false for
/// its value.
template <class Key>
AnyBehavior fetchCachedBehavior(WeakRegistry<Key, BehaviorNode>& cache, const Key& key,
                                const std::function<bool(const Value&)>& isValid = nullptr);

/// Whether the value is a node (an event or a behaviour) that hasn't been closed.
bool isEventNode(const Value& value) noexcept;
/// Whether the value is a behaviour that hasn't been closed.
bool isBehavior(const Value& value) noexcept;

}  // namespace LkReactive

namespace detail {

/// An object, or the false or absent value that was found in its place.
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
