#pragma once

// What a sync agent has received from its peer: each document waits in a slot of its own,
// "zu-inbox" for the agent "zu", until it has been merged into "main". So nothing that the peer has
// sent is lost when the app ends in between, or when the disk is full.

#include "docstore/slots/HxDocStore.h"

namespace talvo {

class SyncInbox final : public Object {
 public:
  /// `log` is the agent's.
  SyncInbox(const Ref<HxDocStore>& store, const std::string& agent, Log& log);

  /// Puts in what the peer has answered (HxSyncPeer.h). Gives a list of those documents that the
  /// store refuses for what they hold, each {docId = ..., error = ...}.
  Running<Table> putP(Table documents);
  /// Merges all that waits. A document that was changed here meanwhile is merged anew.
  Running<void> reconcileP();
  /// Whether nothing was left of what this agent knows. A new one can't know.
  bool isEmpty() const noexcept { return isEmpty_; }

  std::string_view className() const noexcept override { return "SyncInbox"; }

 private:
  Table recordOf(const Table& item) const;
  Promise<void> mergeP(Table ids);
  Promise<void> mergeTogetherP(Table ids);
  void mergeInto(Table& documents, const Table& incoming, const Table& main, const Table& agreed);

  const Ref<HxDocStore> store_;
  const std::string agent_;
  const std::string slot_;
  const std::string agreedSlot_;
  Log& log_;
  Value from_ = 0;  // nothing waits with a lower change counter
  bool isEmpty_ = false;
};

}  // namespace talvo
