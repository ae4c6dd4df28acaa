#pragma once

// The sync worker's part for catalogs: one agent for each that is to be in sync. It answers the
// sync messages of transfers/WompaMessages.h. An agent belongs to the user who is signed in, and
// ends with the sign-in.

#include "accounts/ZuUser.h"

namespace talvo {

/// Keeps one catalog in sync until it is closed. This one doesn't: it says what holds of a catalog
/// without an agent. Each behaviour is for the caller to close.
class SyncAgent : public Closeable {
 public:
  /// Absent until it is known.
  virtual Behavior<Value> isUploadingToZuB() { return constantB(false); }
  virtual Behavior<Value> isDownloadingFromZuB() { return constantB(false); }
  virtual Behavior<Value, Value> downloadingFromZuProgressB() { return constantB(false); }
  virtual Behavior<bool> hasDownloadedSuccessfullyB() { return constantB(false); }
  /// Messages, while something is wrong.
  virtual Behavior<Value> uploadErrorB() { return constantB({}); }
  virtual Behavior<Value> downloadErrorB() { return constantB({}); }
  virtual Behavior<Value> existsOnZuB() { return constantB(true); }
  virtual Behavior<Value> storeLinkB() { return constantB({}); }
  virtual Behavior<Value> accessErrorB() { return constantB(false); }
  virtual Behavior<Value> serviceAvailableB() { return constantB(true); }
  virtual std::string DEBUG_statusReport(std::string_view) { return "(not currently syncing)"; }
  virtual Promise<Value, Value> syncNowP() {
    return Outcome::error("sync not enabled for this catalog");
  }
  std::string_view className() const noexcept override { return "SyncAgent"; }

 protected:
  struct Constant {
    Value value;
    template <class... T>
    operator Behavior<T...>() const {
      return Behavior<T...>(LkReactive::constantB({value}));
    }
  };
  static Constant constantB(const Value& value) { return {value}; }
};

namespace ZuSyncManager {

using AgentMaker = std::function<Ref<SyncAgent>(const std::string& catalogId, const Ref<ZuUser>&)>;
/// Answers the messages on this thread; `idle` speaks for catalogs without an agent.
void installMessageHandlers(AgentMaker makeAgent, const Ref<SyncAgent>& idle = make<SyncAgent>());

}  // namespace ZuSyncManager

}  // namespace talvo
