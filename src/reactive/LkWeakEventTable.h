#pragma once

// Events by key that exist only while somebody listens.
//
//   auto changes = LkReactive::makeWeakEventTable();
//   Behavior status = changes->behaviorB(assetId);   // a consumer
//   changes->postToEvent(assetId, "uploaded");       // the producer; false: nobody listens
//
// The table holds nothing: a key exists as long as its event or its behaviour, or a node made of
// one, is held elsewhere.

#include "core/WeakRegistry.h"
#include "reactive/LkReactive.h"

namespace talvo {

class LkWeakEventTable final : public Closeable {
 public:
  explicit LkWeakEventTable(Packed initial) : initial_(std::move(initial)) {}
  std::string_view className() const noexcept override { return "LkWeakEventTable"; }

  /// What is posted to the key. All who ask get the same event until one of them closes it.
  Event eventE(std::string_view key);
  /// The last value posted to the key since somebody began to listen, at first the table's initial
  /// one. `existed` tells whether the behaviour was there already.
  AnyBehavior behaviorB(std::string_view key, bool* existed = nullptr);

  // These give false when the key doesn't exist.

  bool postToEvent(std::string_view key, Packed value = {});
  bool postErrorToEvent(std::string_view key, const Value& message);
  /// Ends the key's event and behaviour.
  bool closeEvent(std::string_view key);
  bool eventExists(std::string_view key) { return sources_.find(key) != nullptr; }

  std::vector<std::string> eventKeys() const { return sources_.keys(); }

 private:
  /// Ends every key.
  void onClose() override;
  SourceEvent sourceE(std::string_view key);

  WeakRegistry<std::string, SourceNode> sources_;
  WeakRegistry<std::string, Node> relays_;
  WeakRegistry<std::string, BehaviorNode> behaviors_;
  const Packed initial_;
};

namespace LkReactive {
/// A table whose behaviours start with the given value.
Ref<LkWeakEventTable> makeWeakEventTable(Packed initial = {});
}  // namespace LkReactive

}  // namespace talvo
