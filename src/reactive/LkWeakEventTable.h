#pragma once

// A table of events that only exist while somebody uses them. Each has a text as its key.
//
//   auto changes = LkReactive::makeWeakEventTable();
//   Behavior status = changes->behaviorB(assetId);   // a consumer
//   changes->postToEvent(assetId, "uploaded");       // the producer; false if nobody listens
//
// The table itself keeps no event alive. A key exists as long as something refers to its event or
// behaviour, or to a node derived from these.

#include "core/WeakRegistry.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkWeakEventTable final : public Closeable {
 public:
  explicit LkWeakEventTable(Packed initial) : initial_(std::move(initial)) {}
  std::string_view className() const noexcept override { return "LkWeakEventTable"; }

  // `eventE` and `behaviorB` raise an Error if the table has closed.

  /// Returns the event that sends what is posted to the key. All callers get the same event until
  /// one of them closes it.
  Event eventE(std::string_view key);
  /// Returns a behaviour that holds the last value posted to the key. Until a value is posted, it
  /// holds the table's initial value. All callers get the same behaviour while it exists. `existed`
  /// is set to whether it existed before this call.
  AnyBehavior behaviorB(std::string_view key, bool* existed = nullptr);

  // Each of these functions returns false if the key doesn't exist.

  bool postToEvent(std::string_view key, Packed value = {});
  bool postErrorToEvent(std::string_view key, const Value& message);
  /// Closes the key's event and behaviour. Returns false if nobody uses them.
  bool closeEvent(std::string_view key);
  bool eventExists(std::string_view key) { return sources_.find(key) != nullptr; }

  /// The keys that exist now, in ascending order.
  std::vector<std::string> eventKeys() const { return sources_.keys(); }

 private:
  /// Closes the events and behaviours of all keys.
  void onClose() override;
  SourceEvent sourceE(std::string_view key);

  WeakRegistry<std::string, SourceNode> sources_;
  WeakRegistry<std::string, Node> relays_;
  WeakRegistry<std::string, BehaviorNode> behaviors_;
  const Packed initial_;
};

namespace LkReactive {
/// Creates a table whose behaviours start with the given value.
Ref<LkWeakEventTable> makeWeakEventTable(Packed initial = {});
}  // namespace LkReactive

}  // namespace talvo
