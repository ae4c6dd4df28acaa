#pragma once

// Manages the sync agents within the sync worker: one agent for each catalog that is kept in sync.
// It answers the sync requests of transfers/WompaMessages.h. Agents work for the user who is signed
// in, and are closed when that user signs out.

#include "accounts/ZuUser.h"

namespace talvo {

/// Base class of agents, which keep one catalog in sync until they are closed. The base class
/// itself doesn't sync: it answers for catalogs that have no agent. The caller has to close each
/// behaviour.
class SyncAgent : public Closeable {
 public:
  /// Whether the catalog has changes to upload. Absent until the agent knows.
  virtual Behavior<Value> isUploadingToZuB() { return constantB(false); }
  /// Whether the sync is downloading or uploading anything.
  virtual Behavior<Value> isDownloadingFromZuB() { return constantB(false); }
  virtual Behavior<Value, Value> downloadingFromZuProgressB() { return constantB(false); }
  virtual Behavior<bool> hasDownloadedSuccessfullyB() { return constantB(false); }
  /// The message of the latest error; absent if there is none. While an agent tries again, it
  /// may also be true or false (SyncProgress.h). An agent may have only one error for both.
  virtual Behavior<Value> uploadErrorB() { return constantB({}); }
  virtual Behavior<Value> downloadErrorB() { return constantB({}); }
  virtual Behavior<Value> existsOnZuB() { return constantB(true); }
  virtual Behavior<Value> storeLinkB() { return constantB({}); }
  virtual Behavior<Value> accessErrorB() { return constantB(false); }
  virtual Behavior<Value> serviceAvailableB() { return constantB(true); }
  virtual std::string DEBUG_statusReport(std::string_view) { return "(not currently syncing)"; }
  /// See ZuCatSyncStatus::syncNowP.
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
/// Makes this thread answer the sync requests. `makeAgent` creates the agent of a catalog; `idle`
/// answers for catalogs that have none.
void installMessageHandlers(AgentMaker makeAgent, const Ref<SyncAgent>& idle = make<SyncAgent>());

}  // namespace ZuSyncManager

}  // namespace talvo
