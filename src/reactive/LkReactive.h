#pragma once

// Values that change and streams of occurrences, and what can be made of them.
//
// A *behaviour* always holds a current value and sends it on when it changes. An *event* sends
// occurrences and holds nothing. Both are nodes of one graph per thread, both can send errors, and
// both may end. Operators make new nodes of nodes: names ending in E give an event, in B a
// behaviour.
//
//   VariableBehavior user = LkReactive::variableB("Ada");
//   Behavior greeting = user->mapB([](std::string_view name) { return "Hello " + std::string(name);
//   }); Behavior watch = greeting->onDataB([](std::string_view text) { show(text); });  // Hello
//   Ada user->set("Grace");                                                             // Hello
//   Grace
//
// What a value reaches, it reaches completely before the next one is taken, and every node sends at
// most once for it: a node that combines several inputs sees all of them new or all of them old.
// What is posted, set or closed from inside a callback waits for its turn.
//
// `Event` and `Behavior` are references, as cheap to copy as a pointer. A chain that ends in a sink
// (onDataE, onErrorE, onDoneE) lives as long as its source; any other node lives while somebody
// holds it, or a node made of it. What nobody holds goes without being closed. Nodes that hold each
// other through captured handles go as well (see Holder.h), so a callback may capture what it
// needs.
//
// Closing a node ends it: its successors learn of it, its inputs stay open. The operators named
// `closing...` close their input as well when the result closes. An event closes itself when it
// ends; a behaviour stays open and keeps its last value.

#include <functional>

#include "reactive/NodeFunction.h"
#include "reactive/NodeGraph.h"

namespace talvo {

class Node;
class BehaviorNode;
class SourceNode;
class VariableNode;

using Event = NodeRef<Node>;  // any node, a behaviour too
using Behavior = NodeRef<BehaviorNode>;
using SourceEvent = NodeRef<SourceNode>;
using VariableBehavior = NodeRef<VariableNode>;

/// What every node offers. On a behaviour these act on its changes, not on its current value.
class Node : public GraphNode {
 public:
  /// Ends with the node's own end or by `close()`; nothing is sent after that.
  bool isDone() const noexcept;

  // Mapping and filtering. Errors pass, unless the text says otherwise.

  Event mapE(NodeFunction function);
  Event closingMapE(NodeFunction function);
  /// Passes the values for which the predicate gives neither false nor nothing.
  Event filterE(NodeFunction predicate);
  Event skipErrorsE();
  /// The function sees errors too: it is called with "data" and the values, or "error" and the
  /// message. An error that it wants to send is an Outcome.
  Event rawMapE(NodeFunction function);

  // Holding.

  /// The last value or error that this node sent.
  Behavior holdB(Packed initial = {});
  Behavior closingHoldB(Packed initial = {});

  // Handing out.

  /// Passes everything on, so that its receiver may close it without closing this node. This node
  /// closes together with the last of its relays made with `autoClose`.
  Event relayE(bool autoClose = false);
  /// A relay that ignores being closed.
  Event noCloseRelayE();

  // Sinks. They pass on what they get, and no longer call once they are closed. A callback that
  // fails harms nobody; in debug mode the console tells.

  Event onDataE(NodeFunction callback);
  /// Called with the message.
  Event onErrorE(NodeFunction callback);
  /// Called once, and at once if this node has ended.
  Event onDoneE(NodeFunction callback);
  /// Keeps this node without any other owner until it ends, then closes it.
  void runUntilDone();

  // Shaping a stream.

  /// The given value in place of each.
  Event constantE(Packed value);
  /// Ends after so many values and errors.
  Event takeE(double count);
  Event endAfterErrorE();
  /// Calls the function with the state and the values; the first value it gives is the next state.
  Event accumulateE(NodeFunction function, Value state);
  Behavior accumulateB(NodeFunction function, Packed initial);
  /// What either sends; this node's when both do at once.
  Event mergeE(const Event& other);

  // Switching.

  /// Follows the node that the function gives for the latest value, and closes the one before.
  Event mapSwitchE(NodeFunction function);
  Event closingMapSwitchE(NodeFunction function);

  /// Shows on the console, or to the hook, whatever this node sends, one line each time.
  void setDebugHook(std::string name, std::function<void(std::string_view line)> hook = {});
  void removeDebugHook();
};

class BehaviorNode : public Node {
 public:
  /// The current value (the first, if there are several); in error, an error object.
  Value valueNow() const;
  Values valuesNow() const;
  bool isErrorNow() const noexcept;
  /// The message of the current error; else empty.
  std::string errorNow() const;
  /// Whether this closes itself when it ends. At first it doesn't.
  void setCloseWhenDone(bool close) noexcept;

  // Each of these starts from the current value. A function that fails on the current value fails
  // the call; later failures become errors of the result.

  Behavior mapB(NodeFunction function);
  Behavior closingMapB(NodeFunction function);
  /// As `rawMapE`.
  Behavior rawMapB(NodeFunction function);
  /// The last value that passed the predicate, or an error.
  Behavior filterB(NodeFunction predicate, Packed initial = {});
  /// The last value that was no error.
  Behavior skipErrorsB(Packed initial = {});
  /// The method called on the object that this holds: `user->mcallB(&LkUser::name)`. An absent or
  /// false value stays, or becomes `otherwise`.
  template <class Method>
  Behavior mcallB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// The field of the table that this holds.
  Behavior propertyB(std::string_view field, std::optional<Value> otherwise = std::nullopt);
  Behavior toBooleanB();

  Behavior relayB(bool autoClose = false);
  Behavior noCloseRelayB();
  /// This behaviour itself.
  Behavior relayForAutoCloseB();

  /// Calls with the current value at once, and then with each later one.
  Behavior onDataB(NodeFunction callback);

  /// Follows the behaviour that the function gives for the current value, and closes the one
  /// before.
  Behavior mapSwitchB(NodeFunction function);
  Behavior closingMapSwitchB(NodeFunction function);
  /// As `mapSwitchB` with a method of the object that this holds.
  template <class Method>
  Behavior mcallSwitchB(Method method, std::optional<Value> otherwise = std::nullopt);
  /// This behaviour's value, and behind it those of `mapSwitchB`.
  Behavior zipMapSwitchB(NodeFunction function);
};

class SourceNode final : public Node {
 public:
  void post(Packed values = {});
  void postError(const Value& message);
};

/// The new value can be read at once, also while an earlier one is still on its way.
class VariableNode final : public BehaviorNode {
 public:
  void set(Packed values = {});
  void setError(const Value& message);
};

namespace LkReactive {

// What functions may give in place of a value.
inline constexpr Marker SAME = Marker::same;
inline constexpr Marker SKIP = Marker::skip;
inline constexpr Marker DONE = Marker::done;

SourceEvent sourceE();
/// An event that has ended.
Event zeroE();
VariableBehavior variableB(Packed initial = {});
/// Behaviours that have ended and keep their value.
Behavior constantB(Packed value = {});
Behavior constantErrorB(const Value& message);

/// Sends true whenever any of the nodes sent a value or an error.
Event anyE(std::initializer_list<Event> nodes);

// Combining behaviours. Among the inputs may be plain values too: argTupleB({width, 7, height}).

/// The first values of all inputs but the last, and all values of the last; or the first error.
Behavior argTupleB(const Values& inputs);
/// The function over the inputs' values. An input's error is given to the function as a value.
Behavior callB(NodeFunction function, const Values& inputs);
Behavior callB(const Behavior& function, const Values& inputs);
/// The function over the inputs' values; where it gives behaviours, the result follows and owns
/// them. An input's error becomes the result's.
Behavior dataCallB(NodeFunction function, const Values& inputs);
Behavior dataCallB(const Behavior& function, const Values& inputs);
/// The function that takes behaviours and gives `dataCallB` over them.
Function liftB(const Function& function);
/// A copy of the table in which the functions under names ending in "B" are lifted.
Table lift(const Table& functions);
/// Copies of the template with each behaviour in it, at any depth, replaced by its current value.
/// Closing the result closes them.
Behavior tableB(const Table& pattern);

/// Whether the value is a node that has not been closed; and whether it is a behaviour.
bool isEventNode(const Value& value) noexcept;
bool isBehavior(const Value& value) noexcept;

}  // namespace LkReactive

}  // namespace talvo
