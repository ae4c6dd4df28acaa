#pragma once

// The documents that a sync agent has received from its peer. They wait in a slot of their own,
// "zu-inbox" for the agent "zu", until they are merged into the slot "main". So no received
// document is lost if the app ends in between, or if the disk is full.

#include "docstore/slots/HxDocStore.h"

namespace talvo {

class SyncInbox final : public Object {
 public:
  /// `log` is the log of the agent.
  SyncInbox(const Ref<HxDocStore>& store, const std::string& agent, Log& log);

  /// Stores documents that the peer has sent (HxSyncPeer.h). Returns a list of those that the store
  /// refuses because of their content, each {docId = ..., error = ...}.
  Running<Table> putP(Table documents);
  /// Merges all waiting documents. A document that is changed here meanwhile is merged again.
  Running<void> reconcileP();
  /// Whether everything received so far is merged. False for a new object, which hasn't looked yet.
  bool isEmpty() const noexcept { return isEmpty_; }

  std::string_view className() const noexcept override { return "SyncInbox"; }

 private:
  Table recordOf(const Table& item) const;
  Promise<void> mergeP(Table ids);
  Promise<void> mergeBatchP(Table ids);
  void mergeInto(Table& documents, const Table& incoming, const Table& main, const Table& agreed);

  const Ref<HxDocStore> store_;
  const std::string agent_;
  const std::string slot_;
  const std::string agreedSlot_;
  Log& log_;
  Value from_ = 0;  // no waiting document has a lower change counter
  bool isEmpty_ = false;
};

}  // namespace talvo
