#include "runtime/HxReachability.h"

#include "core/Inbox.h"
#include "core/WeakRegistry.h"
#include "kernel/NyUri.h"
#include "platform/HxReachabilityImp.h"

namespace talvo::HxReachability {

namespace {

using Change = std::pair<std::string, std::string>;  // an address, and its status now

/// The behaviours by address.
struct Watches final : ModuleState {
  WeakRegistry<std::string, VariableNode> statuses;
  Inbox<Change> changes{"HxReachability_status", [this](const Change& change) {
                          auto& [address, now] = change;
                          if (VariableBehavior status = statuses.find(address)) status->set(now);
                        }};
};

}  // namespace

Behavior<std::string> hostIsReachableB(std::string_view address) {
  Universe& universe = Universe::current();
  auto& [statuses, changes] = universe.state<Watches>();
  VariableBehavior status = statuses.find(address);
  if (!status) {
    auto& network = universe.process().platform<HxReachabilityImp>();
    const std::string host = NyUri(address).host();
    status = LkReactive::variableB(network.statusOf(host));
    auto tell = [send = changes.sender(), address = std::string(address)](const std::string& now) {
      send({address, now});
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
