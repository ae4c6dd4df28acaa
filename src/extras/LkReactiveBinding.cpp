/*
 * Connects a field to one source at a time. `set` ends the former binding and then either passes a
 * plain value to `setField_` or follows a promise or node, whose values arrive through `setPlain`.
 * `promise_`, `node_` and `sink_` hold the current binding until `unbind` clears them.
 */
#include "extras/LkReactiveBinding.h"

#include "core/Universe.h"

namespace talvo {

namespace {

/// Returns whether the value is an object that has closed. If so, prints the complaint and a
/// traceback.
bool isRefused(const Value& value, std::string_view complaint) {
  const auto* object = value.as<Closeable>();
  if (!object || !object->hasBeenOrWillBeClosed()) return false;
  Universe::current().process().print(std::string(complaint) + value.toText() + "\n" +
                                      HxDebugTraceback::traceback().toText({"LkReactiveBinding"}));
  return true;
}

}  // namespace

void LkReactiveBinding::set(const Value& value) {
  // Without this, `unbind` would close the sink and with it this very node, which would then be
  // refused as closed.
  if (node_ && value == Value(node_) && LkReactive::isEventNode(value)) return;  // it stays bound
  unbind();
  if (auto* promise = value.as<LkPromise>()) {
    follow(AnyPromise(promise));
  } else if (isRefused(value, "Attempt to bind or set to a closed value: ")) {
    return;
  } else if (auto* node = value.as<Node>()) {
    follow(Event(node));
  } else {
    setField_(value);
  }
}

// `setField_` may set the field again. The latest call counts.

void LkReactiveBinding::follow(const AnyPromise& promise) {
  if (promise->isResolved()) return applyOutcome(promise->outcome());
  // `unbind` clears `promise_`, so a promise that was replaced no longer sets the field.
  promise->whenResolvedDo([this](const Outcome& outcome) { applyOutcome(outcome); })
      ->attachTo(&owner_, promise_);
}

void LkReactiveBinding::follow(const Event& node) {
  if (owner_.hasBeenOrWillBeClosed())
    throw Error("LkReactiveBinding: the object of the field has been closed");
  node_ = node;
  auto setField = [this](const Value& next) { setPlain(next); };
  auto* behavior = dynamic_cast<BehaviorNode*>(node.get());
  Event sink = behavior ? Event(behavior->onDataB(setField)) : node->onDataE(setField);
  sink->addCloseTarget(node.get());
  // A behaviour has already called `setField` above, and that may have set the field again or
  // closed the owner. This listener is then out of date and closes together with its node.
  if (node_ != node || sink_ || owner_.hasBeenOrWillBeClosed()) return sink->close();
  sink_ = sink;
  owner_.addCloseTarget(sink.get());
}

void LkReactiveBinding::applyOutcome(const Outcome& outcome) {
  if (outcome.isData()) return setPlain(outcome[0]);
  Universe::current().process().print(
      "Binding received promise result with status: " +
      (outcome.isCanceled() ? "nil" : std::string(outcome.status())) + ". No action taken.");
}

void LkReactiveBinding::unbind() {
  promise_.clear();
  node_ = nullptr;
  // `sink_` is emptied before the close, so a nested call finds nothing to close again.
  if (Event sink = std::exchange(sink_, nullptr)) sink->close();
}

void LkReactiveBinding::setPlain(const Value& value) {
  if (!isRefused(value, "Attempt to set field to a closed value: ")) setField_(value);
}

}  // namespace talvo
