#pragma once

// What a sync agent is about to send: copies of documents in a slot of their own, "zu-outbox" for
// the agent "zu", until the peer has taken or refused them. What the peer has taken is the agreed
// value from then on, in "zu-resolved".
//
// What became of a document is noted in "main": when it was `accepted`, or the latest `error`. A
// document that the peer refuses for good waits until it has changed, here or there.

#include <deque>

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncPeer.h"

namespace talvo {

class SyncOutbox final : public Object {
 public:
  /// `log` is the agent's.
  SyncOutbox(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer, const std::string& agent,
             Log& log);

  /// Puts in those of a list of documents in "main" that may be sent.
  Running<void> putP(Table documents);
  /// Sends all that waits. Gives whether that was anything. Ends with an error when the peer
  /// refuses a document, or fails.
  Running<bool> sendP();
  /// Whether nothing was left of what this agent knows. A new one can't know.
  bool isEmpty() const noexcept { return isEmpty_; }

  /// The latest documents that were held back for a conflict.
  Table heldBack() const;

  std::string_view className() const noexcept override { return "SyncOutbox"; }

 private:
  Promise<void> putOneP(Table document);
  void holdBack(const Table& document);
  Promise<bool> sendBatchP(Table documents);
  Promise<void> settleP(Table documents, Table refusals);
  Promise<void> acceptP(Table document);
  Promise<void> takeOutP(const Table& document);
  Promise<void> replaceP(Table document, Table refusal);
  Promise<void> dropP(std::string id);
  Promise<void> refuseP(Table document, Value refusal);

  const Ref<HxDocStore> store_;
  const Ref<HxSyncPeer> peer_;
  const std::string agent_;
  const std::string slot_;
  const std::string agreedSlot_;
  Log& log_;
  Value from_ = 0;  // nothing waits with a lower change counter
  bool isEmpty_ = false;
  std::deque<Value> heldBack_;
};

}  // namespace talvo
