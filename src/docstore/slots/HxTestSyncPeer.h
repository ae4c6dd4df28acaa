#pragma once

// A sync peer in memory, to try an agent (HxSyncAgent.h), or what is built on one, without a
// network. Who tests plays the remote side in the peer's own store, and says what goes wrong:
//
//   auto peer = make<HxTestSyncPeer>();
//   auto agent = make<HxSyncAgent>(store, peer, "test");
//   peer->docStore()->setDocValueP({{"_id", id}, {"_slot", "main"}, {"title", "Norway"}});
//   peer->delayNextChangedDocsP(5);
//   peer->overrideNextSendUpdatesPResponse(Outcome::error("offline"));
//   agent->syncUntilDoneP();
//
// It takes a change only to the version that it has; HxSyncPeer.h says what it answers.

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncPeer.h"

namespace talvo {

class HxTestSyncPeer final : public HxSyncPeer {
 public:
  enum class Trigger : bool { no, yes };
  /// An agent asks one with a trigger only when that is posted to.
  explicit HxTestSyncPeer(Trigger trigger = Trigger::no);

  /// The remote documents.
  const Ref<HxDocStore>& docStore() const noexcept { return store_; }
  const SourceEvent& trigger() const noexcept { return trigger_; }

  // What happens the next time, once. The delays are seconds, and come before the answer. Nothing
  // in place of an answer takes it back.

  void delayNextChangedDocsP(double delay) { setDelay(nextChangedDocs_, delay); }
  void overrideNextChangedDocsPResponse(std::optional<Outcome> answer) {
    nextChangedDocs_.answer = std::move(answer);
  }
  void delayNextSendUpdatesP(double delay) { setDelay(nextSendUpdates_, delay); }
  void overrideNextSendUpdatesPResponse(std::optional<Outcome> answer) {
    nextSendUpdates_.answer = std::move(answer);
  }
  /// Refuses these documents, as `sendUpdatesP` gives them, and takes the others.
  void partiallyFailNextSendUpdatesPResponse(const Table& refusals) { nextRefusals_ = refusals; }
  void overrideNextMaxUpdatesPerSendResponse(int most) { nextMost_ = most; }

  /// From now on the peer takes what it is sent, but the agent gets an error in place of the answer.
  void loseAnswersToSendUpdatesP(bool losesAnswers) { losesAnswers_ = losesAnswers; }

  // What the agent has asked.

  /// The position; absent when it had none.
  const Value& sinceArgToLastChangedDocsPCall() const noexcept { return since_; }
  const Table& argsToLastSendUpdatesPCall() const noexcept { return updates_; }
  int countSendUpdatesPCalls() const noexcept { return sendUpdatesCalls_; }

  Promise<Table> changedDocsP(const Value& since) override;
  Promise<Table> sendUpdatesP(const Table& updates) override;
  int maxUpdatesPerSend() override;
  Event triggerSyncE() override { return trigger_ ? trigger_->relayE() : nullptr; }

  std::string_view className() const noexcept override { return "HxTestSyncPeer"; }

 private:
  struct Next {
    double delay = 0;
    std::optional<Outcome> answer = {};
  };
  static void setDelay(Next& next, double delay);
  Promise<Table> readP(Value since, Next next);
  Promise<Table> takeP(Table updates, Next next);
  Promise<void> applyP(const Table& update) const;

  const Ref<HxDocStore> store_ = HxDocStore::atPath(":memory:");
  const SourceEvent trigger_;
  Next nextChangedDocs_;
  Next nextSendUpdates_;
  Table nextRefusals_;
  std::optional<int> nextMost_;
  bool losesAnswers_ = false;
  Value since_;
  Table updates_;
  int sendUpdatesCalls_ = 0;
};

}  // namespace talvo
