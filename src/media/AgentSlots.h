#pragma once

// The running agents of one class, at most one for each catalog. For the sync worker, which closes
// all of them when it ends.

#include "core/Universe.h"
#include "reactive/LkReactive.h"

namespace talvo {

template <class Agent>
class AgentSlots final : public ModuleState {
 public:
  static AgentSlots& current() { return Universe::current().state<AgentSlots>(); }
  AgentSlots() {
    Universe::current().addTerminateHandler([this] { stopAll(); });
  }

  /// Returns the catalog's agent, or null if none is running.
  Ref<Agent> find(std::string_view catalogId) {
    return Ref<Agent>(slot(catalogId)->valueNow().template as<Agent>());
  }
  /// Returns the catalog's agent. If none is running, creates one with these arguments.
  template <class... A>
  Ref<Agent> start(std::string_view catalogId, const A&... arguments) {
    if (Ref<Agent> running = find(catalogId); running && !running->hasBeenOrWillBeClosed())
      return running;
    auto agent = make<Agent>(catalogId, arguments...);
    slot(catalogId).set(Value(agent));
    return agent;
  }
  void stop(std::string_view catalogId) {
    Ref<Agent> agent = find(catalogId);
    if (!agent) return;
    slot(catalogId).set(Value());
    agent->close();
  }
  Behavior<bool> isRunningB(std::string_view catalogId) { return slot(catalogId)->toBooleanB(); }

 private:
  void stopAll() {
    for (const auto& [catalogId, agent] : slots_) stop(catalogId);
    slots_.clear();
  }
  Variable<Value>& slot(std::string_view catalogId) {
    return slots_.try_emplace(std::string(catalogId), Value()).first->second;
  }
  std::map<std::string, Variable<Value>, std::less<>> slots_;
};

}  // namespace talvo
