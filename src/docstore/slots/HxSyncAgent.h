#pragma once

// Synchronises the documents of a slot store with a remote copy of them, its peer. The store may
// have several agents, each with a name and a peer. What one agent receives, the others send on.
//
//   auto agent = make<HxSyncAgent>(store, peer, "zu");
//   agent->startAutomaticSync();
//
// The app goes on reading and writing the slot "main". Received documents wait in an inbox until
// they are merged (SyncInbox.h, SyncMerge.h). Documents to send wait in an outbox until the peer
// has them (SyncOutbox.h). The store keeps all of that, so a later agent of the same name continues
// where this one ended.
//
// An operation that has started is completed even if nobody waits for its result. Calling it again
// while it runs returns the result of the running one. Receiving and sending never happen at the
// same time. The agent lives on one thread, closes its peer, and is closed by its store.

#include "core/HxTimer.h"
#include "docstore/slots/SyncInbox.h"
#include "docstore/slots/SyncOutbox.h"

namespace talvo {

class HxSyncAgent final : public Closeable {
 public:
  HxSyncAgent(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer, std::string name);

  /// Receives the next changes from the peer, and merges them. Returns whether there were any.
  Running<bool> getChangesP();
  /// Sends the next local changes to the peer. Returns whether there were any.
  Running<bool> sendUpdatesP();
  /// Receives and sends until there are no changes left on either side. Returns whether there were
  /// any, or "stopped" after `stopAutomaticSync`.
  Running<Value> syncUntilDoneP();

  /// Whether automatic sync is on: true, false, or "pendingStop" until the running sync has ended.
  Behavior<Value> isSyncingAutomaticallyB() { return isSyncing_->relayB(); }
  void startAutomaticSync();
  void stopAutomaticSync();

  const Ref<HxSyncPeer>& syncPeer() const noexcept { return peer_; }
  /// Adds an object that is closed with the agent, or by `removeHelperObject`.
  void attachHelperObject(const Ref<Closeable>& helper) { addCloseTarget(helper); }
  void removeHelperObject(const Ref<Closeable>& helper);
  /// Sets the level of the log in which the agent describes its work.
  void setLogLevel(std::string_view level) { log_.setLevel(level); }

  std::string_view className() const noexcept override { return "HxSyncAgent"; }

 protected:
  void onClose() override;

 private:
  Promise<Table> statusP();
  Running<void> setStatusP(const char* key, const Value& value);
  Promise<bool> receiveP(Promise<bool> sending);
  Promise<bool> receiveChangesP();
  Promise<bool> sendP(Promise<bool> receiving);
  Promise<bool> sendChangesP();
  Promise<Value> syncP();
  Promise<Value> syncInRoundsP();
  bool stopIfRequested();
  void startNextSync();
  void scheduleNextSync(const Outcome& outcome);
  LogSection sendDiagnosticLogData();

  const Ref<HxDocStore> store_;
  const Ref<HxSyncPeer> peer_;
  const std::string name_;
  Log& log_;
  const Ref<SyncInbox> inbox_;
  const Ref<SyncOutbox> outbox_;

  // The running operations, or the last ones.
  Promise<bool> receiving_;
  Promise<bool> sending_;
  Promise<Value> syncing_;
  bool mustRepeat_ = false;  // syncUntilDoneP was called since the last round began

  // Automatic sync.
  const Variable<Value> isSyncing_{Value(false)};
  bool shouldStop_ = false;
  bool isSyncRunning_ = false;  // false during a pause, and while automatic sync is off
  double pause_ = 0;
  HxTimer::Alarm pauseEnds_;
  Event trigger_;
  int triggers_ = 0;
  int triggersSeen_ = 0;
};

}  // namespace talvo
