/*
 * Moves changes between a slot store and its peer in rounds of receiving and then sending, until a
 * round moves nothing. A half that is asked for while the other runs waits for it, so the two
 * never overlap. Both keep their position in one status document in the store, and write it only
 * after the page has gone to the inbox or outbox, so that an interruption repeats a page and skips
 * none. Automatic sync chains such syncs: when one ends, scheduleNextSync starts the next at once,
 * after a pause, or leaves that to the trigger.
 */
#include "docstore/slots/HxSyncAgent.h"

#include <algorithm>

#include "core/Format.h"
#include "core/HxArguments.h"
#include "docstore/slots/SyncMerge.h"

namespace talvo {

namespace {

constexpr const char* kSlot = "hxSyncAgent";
// The pause between two syncs with a peer that has no trigger event, in seconds.
constexpr double kShortestPause = 2;
constexpr double kLongestPause = 5;

template <class P>
bool isPending(const P& promise) {
  return promise && !promise->isResolved();
}

// Only the type counts, so 0 and an empty text pass too. The value is stored and later handed back
// to the peer as it came.
bool isPosition(const Value& value) { return value.isNumber() || value.isText(); }

/// Returns what is wrong with a peer's response; empty if nothing is.
std::string faultOf(const Table& answer) {
  if (!isPosition(answer["continueFrom"]))
    return "did not contain a valid continueFrom entry (must be number or string)";
  int position = 0;
  // One bad item makes receiveChangesP turn down the whole page before anything is stored, so the
  // next call asks from the same position again.
  for (const Value& item : answer.items()) {
    position++;
    if (!item.isTable()) return formatText("item %d in updates response was not a table", position);
    const Value& id = item.table()["_id"];
    if (!id.isText() || id.text().empty())
      return formatText("item %d in updates response: _id must be non-empty string", position);
    if (!isPosition(item.table()["_timestamp"]))
      return formatText("item %d in updates response: _timestamp must be string or number",
                        position);
  }
  return {};
}

}  // namespace

// The members are set in the order of their declaration in the class. name_ has to come before
// log_, inbox_ and outbox_, which read the member.
HxSyncAgent::HxSyncAgent(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer,
                         std::string name)
    : store_(store),
      peer_(peer),
      name_(std::move(name)),
      log_(LkLogging::log("HxSyncAgent :: " + name_ + " :: activity")),
      inbox_(make<SyncInbox>(store, name_, log_)),
      outbox_(make<SyncOutbox>(store, peer, name_, log_)),
      trigger_(peer->triggerSyncE()) {
  HxArguments::check(Value(name_), {"+string"});
  addAsCloseTargetOf(store.get());
  addCloseTarget(peer);
  addCloseTarget(isSyncing_.get());
  mustClose();
  if (trigger_) {
    addCloseTarget(trigger_.get());
    trigger_->onDataE([this] {
      // Counts during a sync as well, where no new one may start. scheduleNextSync sees the
      // difference and then syncs again without a pause.
      triggers_++;
      if (!isSyncRunning_ && isSyncing_->valueNow() == true) startNextSync();
    });
  }
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

void HxSyncAgent::onClose() {
  stopAutomaticSync();
  pauseEnds_.cancel();
  // Running operations hold this agent, and may be canceled when the thread ends.
  receiving_ = sending_ = nullptr;
  syncing_ = nullptr;
}

void HxSyncAgent::removeHelperObject(const Ref<Closeable>& helper) {
  helper->close();
  removeCloseTarget(helper.get());
}

/// Reads up to which position the agent has received and sent changes. If the stored positions are
/// damaged, deletes them, so that the agent starts from the beginning.
Promise<Table> HxSyncAgent::statusP() {
  // An agent with another name finds no position under its own id and starts from the beginning.
  const std::string id = "syncPeer-" + name_;
  const Table status = (co_await store_->docValuesP(Table::list({id}), kSlot))[id].table();
  if (SyncMerge::isDamaged(status)) co_await store_->quietlyDeleteSlotP(id, kSlot);
  co_return status;
}
// Writes an overlay because both directions share the document: a new continueFrom leaves
// outboundContinueFrom as it is.
Running<void> HxSyncAgent::setStatusP(const char* key, const Value& value) {
  return Promise<void>(
      store_->applyOverlayP({{"_id", "syncPeer-" + name_}, {"_slot", kSlot}, {key, value}}));
}

// Receiving.

Running<bool> HxSyncAgent::getChangesP() {
  // If the other half is pending, it began earlier and doesn't wait for this one, so the two can't
  // wait for each other in a circle.
  if (!isPending(receiving_)) receiving_ = receiveP(sending_);
  return receiving_;
}

Promise<bool> HxSyncAgent::receiveP(Promise<bool> sending) {
  // The outcome of sending is dropped, so a failed send doesn't keep changes from being received.
  if (isPending(sending)) (void)co_await settled(sending);
  log_.debug("getChangesP starting");
  const Outcome outcome = co_await settled(receiveChangesP());
  log_.debug("getChangesP finished");
  co_return outcome;
}

Promise<bool> HxSyncAgent::receiveChangesP() {
  const Table status = co_await statusP();
  const Value& since = status["continueFrom"];
  const Promise<Table> asked = peer_->changedDocsP(since);
  const Outcome outcome = co_await settled(asked);
  const bool isNothing = outcome.isData() && outcome[0].table().length() == 0;
  log_.log(isNothing ? Log::Level::DEBUG : Log::Level::INFO,
           "syncPeer:changedDocsP( %s ) resolved with %sstatus %s\n\nupdates = %s\n\n", since,
           outcome.isData() ? "" : "non data ", outcome.status(), outcome[0]);

  // Ends the operation with the peer's error if there was one; settled() above only made an
  // outcome of it for the log.
  const Table answer = co_await asked;
  if (const std::string fault = faultOf(answer); !fault.empty()) {
    const std::string complaint = "sync peer " + name_ + ": changedDocsP " + fault;
    log_.error(complaint);
    co_return Outcome::error(complaint);
  }
  const bool hasChanges = answer.length() > 0;
  if (hasChanges) {
    const Table refused = co_await inbox_->putP(answer);
    // A refused document is passed over: the position still moves on, so it can't hold up the
    // pages behind it.
    for (const Value& document : refused.items())
      log_.error("the store refuses document %s: %s", document.table()["docId"],
                 document.table()["error"]);
    // Comes after putP. If the app ends in between, the page is received twice; in the other order
    // it would be lost.
    co_await setStatusP("continueFrom", answer["continueFrom"]);
  }
  // Also merges what an interrupted call left in the inbox, even when the peer has nothing new.
  if (!inbox_->isEmpty() || answer["forceReconcile"].isTrue()) co_await inbox_->reconcileP();
  co_return hasChanges;
}

// Sending.

Running<bool> HxSyncAgent::sendUpdatesP() {
  if (!isPending(sending_)) sending_ = sendP(receiving_);
  return sending_;
}

Promise<bool> HxSyncAgent::sendP(Promise<bool> receiving) {
  if (isPending(receiving)) (void)co_await settled(receiving);
  log_.debug("sendUpdatesP starting");
  const Outcome outcome = co_await settled(sendChangesP());
  log_.debug("sendUpdatesP finished");
  co_return outcome;
}

/// Sends the changes in the slot "main", up to the first page that has something to send.
Promise<bool> HxSyncAgent::sendChangesP() {
  while (true) {
    const Table status = co_await statusP();
    const Value& stored = status["outboundContinueFrom"];
    const Value from = stored.isAbsent() ? 0 : stored;
    log_.debug("sendUpdatesP_imp outboundContinueFrom = %s", from);
    const Table page =
        co_await store_->changedDocsP({{"fromChangeCounter", from}, {"slot", "main"}});
    log_.debug("sendUpdatesP_imp possibleOutboundDocs = %s", page);
    const Value& next = page["continueFrom"];
    log_.debug("sendUpdatesP changedDocs.continueFrom = %s", next);

    const bool isLast = page.length() == 0;
    // An empty page goes further only if the outbox still holds documents from before.
    if (isLast && outbox_->isEmpty()) co_return false;
    co_await outbox_->putP(page);
    const bool hasSent = co_await outbox_->sendP();
    if (isLast) co_return hasSent;
    log_.debug("sendOutboundChanges new outboundContinuefrom = %s", next);
    // Not reached if sending fails, so the next call reads the same page again.
    co_await setStatusP("outboundContinueFrom", next);
    if (hasSent) co_return true;
  }
}

// Both.

Running<Value> HxSyncAgent::syncUntilDoneP() {
  log_.debug("syncUntilDoneP starting via %s", ":traceback:");
  // Set before syncP(), as each round clears it when it begins. A call in the middle of a round
  // thus forces one more, which sees changes the current round has already looked past.
  mustRepeat_ = true;
  if (!isPending(syncing_)) syncing_ = syncP();
  return syncing_;
}

Promise<Value> HxSyncAgent::syncP() {
  const Outcome outcome = co_await settled(syncInRoundsP());
  log_.debug("syncUntilDoneP finished with %s, %s", outcome.status(), outcome[0]);
  co_return outcome;
}

Promise<Value> HxSyncAgent::syncInRoundsP() {
  bool hasDoneAnything = false;
  while (true) {
    mustRepeat_ = false;
    const bool hasReceived = co_await getChangesP();
    if (stopIfRequested()) co_return "stopped";
    const bool hasSent = co_await sendUpdatesP();
    if (stopIfRequested()) co_return "stopped";
    // After a round that moved something another one follows, so a sync with one change takes at
    // least two rounds and still returns true.
    const bool isDone = !hasReceived && !hasSent;
    hasDoneAnything = hasDoneAnything || !isDone;
    if (isDone && !mustRepeat_) co_return hasDoneAnything;
  }
}

bool HxSyncAgent::stopIfRequested() {
  if (!shouldStop_) return false;
  isSyncing_.set(false);
  shouldStop_ = false;
  return true;
}

// Automatic sync.

void HxSyncAgent::startAutomaticSync() {
  log_.debug("startAutomaticSync starting via %s", ":traceback:");
  shouldStop_ = false;
  if (isSyncing_->valueNow() == true) return;
  isSyncing_.set(true);
  pause_ = kShortestPause;
  // A sync that was about to stop goes on instead, because the request is cleared above, and
  // scheduleNextSync then continues the chain.
  if (!isSyncRunning_) startNextSync();
}

void HxSyncAgent::stopAutomaticSync() {
  log_.debug("stopAutomaticSync starting via %s", ":traceback:");
  shouldStop_ = true;
  if (isSyncing_->valueNow() != true) return;
  isSyncing_.set("pendingStop");
  if (!isSyncRunning_) stopIfRequested();
}

void HxSyncAgent::startNextSync() {
  // After a stop and a new start within one pause, the old alarm is still set and would begin a
  // second chain.
  pauseEnds_.cancel();
  // A sync that ended as "stopped" has already cleared the request, so scheduleNextSync may still
  // set an alarm. The chain ends here when it goes off.
  if (isSyncing_->valueNow() == false) return;
  isSyncRunning_ = true;
  triggersSeen_ = triggers_;
  syncUntilDoneP()
      ->whenResolvedDo([this](const Outcome& outcome) { scheduleNextSync(outcome); })
      ->attachTo(this);
}

void HxSyncAgent::scheduleNextSync(const Outcome& outcome) {
  isSyncRunning_ = false;
  if (outcome.isCanceled() || stopIfRequested()) return;
  if (triggers_ != triggersSeen_) return startNextSync();
  if (trigger_) return;
  // Idle syncs lengthen the pause from 2 to 3, 4.5 and 5 seconds, where 6.75 is cut; failures from
  // 2 to 4 and 5. A sync that moved something sets it back to 2.
  pause_ = !outcome.isData() ? pause_ * 2 : outcome[0] == true ? kShortestPause : pause_ * 1.5;
  pause_ = std::min(pause_, kLongestPause);
  pauseEnds_ = HxTimer::alarmAfter(pause_, [this] { startNextSync(); });
}

LogSection HxSyncAgent::sendDiagnosticLogData() {
  Table body{
      {"syncStatusDoc", statusP()},
      {"inboxDocs", store_->changedDocsP({{"fromChangeCounter", 0}, {"slot", name_ + "-inbox"}})},
      {"isSyncingAutomaticallyB", isSyncing_},
      {"hasReconciledInbox", inbox_->isEmpty()},
      {"hasProcessedOutbox", outbox_->isEmpty()}};
  if (const Table heldBack = outbox_->heldBack(); !heldBack.empty())
    body.set("conflicts", heldBack);
  for (auto [key, value] : peer_->diagnosticLogEntries())
    body.set(body[key].isTrue() ? Value("syncPeer_" + key.toText()) : key, value);
  return {.name = "Hx Sync Agent :: " + name_,
          .id = "HxSyncAgent-" + name_,
          .weight = 500,
          .body = body};
}

}  // namespace talvo
