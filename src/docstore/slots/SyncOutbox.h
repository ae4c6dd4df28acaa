#pragma once

// The documents that a sync agent is about to send. They are copies in a slot of their own,
// "zu-outbox" for the agent "zu", and stay there until the peer has accepted or refused them. An
// accepted document becomes the agreed value, in the slot "zu-resolved".
//
// The result is recorded in the slot "main": the time at which the document was `accepted`, or the
// latest `error`. A document that the peer refuses permanently is sent again only after it has
// changed, here or there.

#include <deque>

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncPeer.h"

namespace talvo {

class SyncOutbox final : public Object {
 public:
  /// `log` is the log of the agent.
  SyncOutbox(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer, const std::string& agent,
             Log& log);

  /// Copies documents from the slot "main" to the outbox. Leaves out those that may not be sent,
  /// and those in which the peer has all fields already.
  Running<void> putP(Table documents);
  /// Sends all documents in the outbox. Returns whether there was anything to send. Ends with an
  /// error if the peer refuses a document, or fails.
  Running<bool> sendP();
  /// Whether the last `sendP` left the outbox empty. False for a new object, which hasn't looked
  /// yet.
  bool isEmpty() const noexcept { return isEmpty_; }

  /// The latest documents that were not sent because of a conflict.
  Table heldBack() const;

  std::string_view className() const noexcept override { return "SyncOutbox"; }

 private:
  Promise<void> putOneP(Table document);
  void holdBack(const Table& document);
  Promise<bool> sendAllP();
  Promise<bool> sendBatchP(Table documents);
  Promise<void> handleResponseP(Table documents, Table refusals);
  Promise<void> recordAcceptanceP(Table document);
  Promise<void> removeP(const Table& document);
  Promise<void> deleteReplacedP(Table document, Table refusal);
  Promise<void> deleteLocallyP(std::string id);
  Promise<void> recordRefusalP(Table document, Value refusal);

  const Ref<HxDocStore> store_;
  const Ref<HxSyncPeer> peer_;
  const std::string agent_;
  const std::string slot_;
  const std::string agreedSlot_;
  Log& log_;
  Value from_ = 0;  // no document in the outbox has a lower change counter
  bool isEmpty_ = false;
  bool hasSentAll_ = false;  // whether the last `sendP` succeeded
  std::deque<Value> heldBack_;
};

}  // namespace talvo
