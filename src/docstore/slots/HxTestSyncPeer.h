#pragma once

// A sync peer in memory, to try an agent (HxSyncAgent.h), or what is built on one, without a
// network. A test plays the remote side in the peer's own store, and sets what goes wrong:
//
//   auto peer = make<HxTestSyncPeer>();
//   auto agent = make<HxSyncAgent>(store, peer, "test");
//   peer->docStore()->setDocValueP({{"_id", id}, {"_slot", "main"}, {"title", "Norway"}});
//   peer->delayNextChangedDocsP(5);
//   peer->overrideNextSendUpdatesPResponse(Outcome::error("offline"));
//   agent->syncUntilDoneP();
//
// The peer accepts a change only if it was made to the version that the peer has. HxSyncPeer.h
// describes its responses.

#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncPeer.h"

namespace talvo {

class HxTestSyncPeer final : public HxSyncPeer {
 public:
  enum class Trigger : bool { no, yes };
  /// With a trigger, automatic sync runs once when it is started, and then each time the trigger is
  /// posted to. Without a trigger, it runs every few seconds.
  explicit HxTestSyncPeer(Trigger trigger = Trigger::no);

  /// The remote documents.
  const Ref<HxDocStore>& docStore() const noexcept { return store_; }
  const SourceEvent& trigger() const noexcept { return trigger_; }

  // What happens at the next call, once. A delay is in seconds, and comes before the response.
  // std::nullopt as the response cancels an earlier override.

  void delayNextChangedDocsP(double delay) { setDelay(nextChangedDocs_, delay); }
  void overrideNextChangedDocsPResponse(std::optional<Outcome> answer) {
    nextChangedDocs_.answer = std::move(answer);
  }
  void delayNextSendUpdatesP(double delay) { setDelay(nextSendUpdates_, delay); }
  void overrideNextSendUpdatesPResponse(std::optional<Outcome> answer) {
    nextSendUpdates_.answer = std::move(answer);
  }
  /// Makes the next `sendUpdatesP` refuse these documents, in the form in which it returns
  /// refusals, and accept the others.
  void partiallyFailNextSendUpdatesPResponse(const Table& refusals) { nextRefusals_ = refusals; }
  void overrideNextMaxUpdatesPerSendResponse(int most) { nextMost_ = most; }

  /// From now on the peer accepts what it is sent, but the agent gets an error instead of the
  /// response.
  void loseAnswersToSendUpdatesP(bool losesAnswers) { losesAnswers_ = losesAnswers; }

  // The calls that the agent has made.

  /// The position that the latest call named; absent if it named none.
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
  Promise<Table> handleUpdatesP(Table updates, Next next);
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
