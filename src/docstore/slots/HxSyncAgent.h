#pragma once

// Keeps the documents of a slot store in step with a remote copy of them, its peer. The store may
// have several agents, each with a name and a peer; what one receives, the others send on.
//
//   auto agent = make<HxSyncAgent>(store, peer, "zu");
//   agent->startAutomaticSync();
//
// The app goes on reading and writing "main". What comes waits in an inbox until it has been merged
// (SyncInbox.h, SyncMerge.h), what goes out in an outbox until the peer has it (SyncOutbox.h). All
// of that is kept by the store, so the next agent of the same name carries on where this one ended.
//
// Work that has begun is finished also when nobody wants its result. Whoever asks for what is being
// done already shares it; receiving and sending never happen at once. The agent lives on one
// thread, closes its peer, and is closed by its store.

#include "core/HxTimer.h"
#include "docstore/slots/SyncInbox.h"
#include "docstore/slots/SyncOutbox.h"

namespace talvo {

class HxSyncAgent final : public Closeable {
 public:
  HxSyncAgent(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer, std::string name);

  /// Takes in what is new at the peer. Gives whether anything was.
  Running<bool> getChangesP();
  /// Sends what has changed here. Gives whether anything was sent.
  Running<bool> sendUpdatesP();
  /// Does both until there is nothing left that was there when this was called. Gives whether there
  /// was anything; or "stopped".
  Running<Value> syncUntilDoneP();

  /// Whether it syncs by itself: true, false, or "pendingStop" until what is being done has ended.
  Behavior<Value> isSyncingAutomaticallyB() { return isSyncing_->relayB(); }
  void startAutomaticSync();
  void stopAutomaticSync();

  const Ref<HxSyncPeer>& syncPeer() const noexcept { return peer_; }
  /// What works for the agent closes with it, or when it is removed.
  void attachHelperObject(const Ref<Closeable>& helper) { addCloseTarget(helper); }
  void removeHelperObject(const Ref<Closeable>& helper);
  /// Of what the agent tells of its work.
  void setLogLevel(std::string_view level) { log_.setLevel(level); }

  std::string_view className() const noexcept override { return "HxSyncAgent"; }

 protected:
  void onClose() override;

 private:
  Promise<Table> statusP();
  Running<void> rememberP(const char* key, const Value& value);
  Promise<bool> receiveP(Promise<bool> sending);
  Promise<bool> takeNewsP();
  Promise<bool> sendP(Promise<bool> receiving);
  Promise<bool> sendNewsP();
  Promise<Value> syncP();
  Promise<Value> sweepP();
  bool takeStopRequest();
  void pump();
  void rest(const Outcome& outcome);
  LogSection sendDiagnosticLogData();

  const Ref<HxDocStore> store_;
  const Ref<HxSyncPeer> peer_;
  const std::string name_;
  Log& log_;
  const Ref<SyncInbox> inbox_;
  const Ref<SyncOutbox> outbox_;

  // What is being done, or was done last.
  Promise<bool> receiving_;
  Promise<bool> sending_;
  Promise<Value> syncing_;
  bool mustLookAgain_ = false;  // somebody has asked since the last look

  // Automatic sync.
  const Variable<Value> isSyncing_{Value(false)};
  bool shouldStop_ = false;
  bool isPumping_ = false;  // else it rests, or is off
  double pause_ = 0;
  HxTimer::Alarm pauseEnds_;
  Event trigger_;
  int triggers_ = 0;
  int triggersSeen_ = 0;
};

}  // namespace talvo
