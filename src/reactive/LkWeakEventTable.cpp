#include "reactive/LkWeakEventTable.h"

#include "core/Error.h"

namespace talvo {

SourceEvent LkWeakEventTable::sourceE(std::string_view key) {
  if (hasBeenOrWillBeClosed()) throw Error("LkWeakEventTable has been closed");
  if (SourceEvent source = sources_.find(key)) return source;
  SourceEvent source = LkReactive::sourceE();
  sources_.set(std::string(key), source.get());
  return source;
}

Event LkWeakEventTable::eventE(std::string_view key) {
  const SourceEvent source = sourceE(key);
  if (Event relay = relays_.find(key)) return relay;
  Event relay = source->relayE();
  relays_.set(std::string(key), relay.get());
  return relay;
}

AnyBehavior LkWeakEventTable::behaviorB(std::string_view key, bool* existed) {
  const SourceEvent source = sourceE(key);
  Behavior behavior = behaviors_.find(key);
  if (existed) *existed = static_cast<bool>(behavior);
  if (behavior) return behavior;
  behavior = source->holdB(initial_);
  behaviors_.set(std::string(key), behavior.get());
  return behavior;
}

bool LkWeakEventTable::postToEvent(std::string_view key, Packed value) {
  const SourceEvent source = sources_.find(key);
  if (source) source->post(std::move(value));
  return static_cast<bool>(source);
}

bool LkWeakEventTable::postErrorToEvent(std::string_view key, const Value& message) {
  return postToEvent(key, LkRPackedValues::error(message));
}

bool LkWeakEventTable::closeEvent(std::string_view key) {
  const SourceEvent source = sources_.find(key);
  if (!source) return false;
  const Event relay = relays_.find(key);
  const Behavior behavior = behaviors_.find(key);
  sources_.erase(key);
  if (relay) relay->close();
  if (behavior) behavior->close();
  source->close();
  return true;
}

void LkWeakEventTable::onClose() {
  for (const std::string& key : sources_.keys()) closeEvent(key);
}

Ref<LkWeakEventTable> LkReactive::makeWeakEventTable(Packed initial) {
  return make<LkWeakEventTable>(std::move(initial));
}

}  // namespace talvo
