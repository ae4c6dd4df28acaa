// Relays and sinks.

#include "reactive/ReactiveEngine.h"

namespace talvo {

/// Closes the input of a relay when the last of the input's relays with `autoClose` has closed.
class AutoClose {
 public:
  explicit AutoClose(HandleHolder& holder) : input_(holder) {}
  ~AutoClose() { leave(); }
  void join(Node* input) {
    input_ = Event(input);
    ++input->autoClosingRelays_;
  }
  /// Called when the relay has closed. Closes the input if this was its last such relay.
  void close() {
    if (Event input = input_; leave()) input->close();
  }
  /// Stops counting this relay. Returns true if it was the last one.
  bool leave() noexcept {
    const bool wasLast = input_ && --input_->autoClosingRelays_ == 0;
    input_ = nullptr;
    return wasLast;
  }

 private:
  Event input_;
};

namespace {

template <class Base>
class RelayNode final : public Base {
 public:
  template <class... T>
  RelayNode(Node* autoClosed, T&&... initial)
      : Base(std::forward<T>(initial)...), autoClose_(this->handleHolder()) {
    if (autoClosed) autoClose_.join(autoClosed);
  }
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "relayE" : "relayB";
  }

 private:
  void onClose() override {
    autoClose_.close();
    Base::onClose();
  }
  void dissolve() noexcept override {
    Base::dissolve();
    autoClose_.leave();
  }
  AutoClose autoClose_;
};

/// Calls its function with what it receives. Drops the function when it closes.
template <class Base>
class SinkNode : public Base {
 public:
  template <class... T>
  explicit SinkNode(T&&... arguments) : Base(std::forward<T>(arguments)..., true) {}

 protected:
  /// `name` is a parameter, because only the derived class can provide it without a virtual call.
  /// Inlined for the same reason as Universe::guarded.
  [[gnu::always_inline]] void call(std::string_view name, Args values) {
    if (this->function_) Universe::guarded(name, [&] { this->function_.notify(values); });
  }

 private:
  void onClose() override {
    this->engine_.discard(std::move(this->function_));
    Base::onClose();
  }
};

template <class Base>
class DataSink final : public SinkNode<Base> {
 public:
  using SinkNode<Base>::SinkNode;
  std::string_view className() const noexcept override {
    return kIsEvent<Base> ? "onDataE" : "onDataB";
  }

 private:
  void receive(const Packed& value, Node& from) override {
    if (!value.isError()) this->call(className(), value.values());
    Base::receive(value, from);
  }
};

class ErrorSink final : public SinkNode<Node> {
 public:
  using SinkNode::SinkNode;
  std::string_view className() const noexcept override { return "onErrorE"; }

 private:
  void receive(const Packed& value, Node& from) override {
    if (value.isError()) call(className(), Value(value.message()));
    Node::receive(value, from);
  }
};

class DoneSink final : public SinkNode<Node> {
 public:
  using SinkNode::SinkNode;
  std::string_view className() const noexcept override { return "onDoneE"; }

 private:
  void receiveEnd() override {
    if (NodeGraph::hasPredecessor(*this)) return;
    call(className(), {});
    Node::receiveEnd();
  }
};

}  // namespace

// Relays.

Event Node::relayE(bool autoClose) {
  return engine_.connect(make<RelayNode<Node>>(autoClose ? this : nullptr), this);
}

Event Node::noCloseRelayE() {
  Event relay = relayE();
  relay->bounceClosure();
  return relay;
}

AnyBehavior BehaviorNode::relayB(bool autoClose) {
  auto relay = make<RelayNode<BehaviorNode>>(autoClose ? this : nullptr, packedNow());
  return isDone() ? engine_.ended(relay) : engine_.connectUpToDate(relay, this);
}

AnyBehavior BehaviorNode::noCloseRelayB() {
  Behavior relay = relayB();
  relay->bounceClosure();
  return relay;
}

// Sinks.

Event Node::onDataE(NodeFunction callback) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<DataSink<Node>>(std::move(callback).as("onDataE")), this);
}

Event Node::onErrorE(NodeFunction callback) {
  if (isDone()) return LkReactive::zeroE();
  return engine_.connect(make<ErrorSink>(std::move(callback).as("onErrorE")), this);
}

Event Node::onDoneE(NodeFunction callback) {
  return engine_.connect(make<DoneSink>(std::move(callback).as("onDoneE")), this);
}

AnyBehavior BehaviorNode::onDataB(NodeFunction callback) {
  callback = std::move(callback).as("onDataB");
  const Packed now = packedNow();
  if (!now.isError()) callback.notify(now.values());
  if (isDone()) return LkReactive::constantB(now);
  return engine_.connectUpToDate(make<DataSink<BehaviorNode>>(packedNow(), std::move(callback)),
                                 this);
}

void Node::runUntilDone() {
  if (isDone()) {
    close();
  } else {
    engine_.keepUntilDone(*this);
  }
}

}  // namespace talvo
