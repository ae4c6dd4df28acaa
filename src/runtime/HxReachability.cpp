#include "runtime/HxReachability.h"

#include "core/Universe.h"
#include "kernel/NyUri.h"
#include "platform/HxReachabilityImp.h"

namespace talvo::HxReachability {

namespace {

constexpr const char* kNotification = "HxReachability_status";

/// The behaviours by address.
struct Watches final : ModuleState {
  explicit Watches(Universe& universe) {
    universe.addMessageHandler(Message::Kind::notification, [this](const Message& message) {
      if (message.name() != kNotification) return;
      Values values = message.values.values();
      if (VariableBehavior status = statuses.find(values[0].text())) status->set(values[1]);
    });
  }
  WeakRegistry<std::string, VariableNode> statuses;
};

}  // namespace

Behavior<std::string> hostIsReachableB(std::string_view address) {
  Universe& universe = Universe::current();
  auto& statuses = universe.state<Watches>().statuses;
  VariableBehavior status = statuses.find(address);
  if (!status) {
    auto& network = universe.process().platform<HxReachabilityImp>();
    const std::string host = NyUri(address).host();
    status = LkReactive::variableB(network.statusOf(host));
    auto tell = [mailbox = universe.mailbox(),
                 address = std::string(address)](const std::string& now) {
      mailbox->post(Message(Message::Kind::notification,
                            PlainValues::named(kNotification, Values{address, now})));
    };
    status->addCloseAction(
        [watch = network.hostIsReachable(host, tell)]() mutable { watch = nullptr; });
    statuses.set(std::string(address), status.get());
  }
  return Behavior<std::string>(status->relayB());
}

bool hasCellularDataCapability() {
  return Universe::current().process().platform<HxReachabilityImp>().hasCellularDataCapability();
}

}  // namespace talvo::HxReachability
