#include "docstore/slots/HxSyncAgent.h"

#include <algorithm>

#include "core/Format.h"
#include "core/HxArguments.h"

namespace talvo {

namespace {

constexpr const char* kSlot = "hxSyncAgent";
// In seconds, between two looks at a peer without trigger.
constexpr double kShortestPause = 2;
constexpr double kLongestPause = 5;

template <class P>
bool isUnderWay(const P& promise) {
  return promise && !promise->isResolved();
}

/// Runs one way of the sync once the other has ended. Who asks while it runs gets the same.
template <class F>
Running<bool> runAfterP(const Promise<bool>& other, Promise<bool>& running, F runP) {
  if (isUnderWay(running)) return running;
  running = isUnderWay(other) ? other->mapP([runP](const Outcome&) { return runP(); }) : runP();
  return running->runUntilDoneP();
}

bool isPosition(const Value& value) { return value.isNumber() || value.isText(); }

/// What is wrong with a peer's answer; empty if nothing is.
std::string faultOf(const Table& answer) {
  if (!isPosition(answer["continueFrom"]))
    return "did not contain a valid continueFrom entry (must be number or string)";
  int position = 0;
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
      triggers_++;
      if (!isPumping_ && isSyncing_->valueNow() == true) pump();
    });
  }
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

void HxSyncAgent::onClose() {
  stopAutomaticSync();
  pauseEnds_.cancel();
  // What is under way holds this agent, and may be canceled with the thread.
  receiving_ = sending_ = nullptr;
  syncing_ = nullptr;
}

/// Where the agent is with its peer.
Promise<Table> HxSyncAgent::statusP() { return store_->docValueP("syncPeer-" + name_, kSlot); }
Promise<void> HxSyncAgent::rememberP(const char* key, const Value& value) {
  return Promise<void>(
      store_->applyOverlayP({{"_id", "syncPeer-" + name_}, {"_slot", kSlot}, {key, value}}));
}

// Receiving.

Running<bool> HxSyncAgent::getChangesP() {
  return runAfterP(sending_, receiving_, [self = Ref(this)] { return self->receiveP(); });
}

Promise<bool> HxSyncAgent::receiveP() {
  log_.debug("getChangesP starting");
  return statusP()
      ->mapDataP([self = Ref(this)](const Table& status) {
        const Value since = status["continueFrom"];
        return self->peer_->changedDocsP(since)->observeP([self, since](const Outcome& outcome) {
          const bool isNothing = outcome.isData() && outcome[0].table().length() == 0;
          self->log_.log(isNothing ? Log::Level::DEBUG : Log::Level::INFO,
                         "syncPeer:changedDocsP( %s ) resolved with status %s\n\nupdates = %s\n\n",
                         since, outcome.status(), outcome[0]);
        });
      })
      ->mapDataP([self = Ref(this)](const Table& answer) { return self->takeAnswerP(answer); })
      ->observeP([self = Ref(this)](const Outcome&) { self->log_.debug("getChangesP finished"); });
}

Promise<bool> HxSyncAgent::takeAnswerP(const Table& answer) {
  if (const std::string fault = faultOf(answer); !fault.empty()) {
    const std::string complaint = "sync peer " + name_ + ": changedDocsP " + fault;
    log_.error(complaint);
    return Outcome::error(complaint);
  }
  if (answer.length() == 0) {
    if (inbox_->isEmpty() && !answer["forceReconcile"].isTrue()) return Outcome::data(false);
    return inbox_->reconcileP()->mapDataP([] { return false; });
  }
  return inbox_->putP(answer)
      ->mapDataP([self = Ref(this), answer](const Table& refused) {
        for (const Value& document : refused.items())
          self->log_.error("the store refuses document %s: %s", document.table()["docId"],
                           document.table()["error"]);
        return self->rememberP("continueFrom", answer["continueFrom"]);
      })
      ->mapDataP([self = Ref(this)] { return self->inbox_->reconcileP(); })
      ->mapDataP([] { return true; });
}

// Sending.

Running<bool> HxSyncAgent::sendUpdatesP() {
  return runAfterP(receiving_, sending_, [self = Ref(this)] { return self->sendP(); });
}

/// A page of what has changed in "main"; and the next one, as long as there was nothing to send.
Promise<bool> HxSyncAgent::sendP() {
  using Pass = Promise<bool, bool>;  // whether it was the last, and whether anything was sent
  auto pageP = [self = Ref(this)](const Table& status) {
    const Value& from = status["outboundContinueFrom"];
    return self->store_->changedDocsP(
        {{"fromChangeCounter", from.isAbsent() ? 0 : from}, {"slot", "main"}});
  };
  auto passP = [self = Ref(this), pageP] {
    return self->statusP()->mapDataP(pageP)->mapDataP([self](const Table& page) -> Pass {
      const bool isLast = page.length() == 0;
      if (isLast && self->outbox_->isEmpty()) return Outcome::data(true, false);
      return self->outbox_->putP(page)
          ->mapDataP([self] { return self->outbox_->sendP(); })
          ->mapDataP([self, page, isLast](bool hasSent) -> Pass {
            if (isLast) return Outcome::data(true, hasSent);
            return self->rememberP("outboundContinueFrom", page["continueFrom"])
                ->mapDataP([hasSent]() -> Resolved<bool, bool> {
                  return {hasSent, hasSent};
                });
          });
    });
  };
  log_.debug("sendUpdatesP starting");
  return Promise<bool>(
      LkPromises::repeatUntilP(passP)->mapDataP([self = Ref(this)](bool, bool hasSent) {
        self->log_.debug("sendUpdatesP finished");
        return hasSent;
      }));
}

// Both.

Running<Value> HxSyncAgent::syncUntilDoneP() {
  log_.debug("syncUntilDoneP starting via %s", ":traceback:");
  mustLookAgain_ = true;
  if (isUnderWay(syncing_)) return syncing_;
  hasDoneAnything_ = false;
  const AnyPromise sweeps = LkPromises::repeatUntilP([self = Ref(this)] { return self->sweepP(); });
  syncing_ = Promise<Value>(sweeps->mapDataP([](bool, const Value& result) { return result; }));
  syncing_ = syncing_->observeP([self = Ref(this)](const Outcome& outcome) {
    self->log_.debug("syncUntilDoneP finished with %s, %s", outcome.status(), outcome[0]);
  });
  return syncing_->runUntilDoneP();
}

/// Gives whether that was all, and then what the sync has come to.
HxSyncAgent::Sweep HxSyncAgent::sweepP() {
  const Outcome stopped = Outcome::data(true, "stopped");
  mustLookAgain_ = false;
  return getChangesP()->mapDataP([self = Ref(this), stopped](bool hasReceived) -> Sweep {
    if (self->takeStopRequest()) return stopped;
    return self->sendUpdatesP()->mapDataP(
        [self, stopped, hasReceived](bool hasSent) -> Resolved<bool, Value> {
          if (self->takeStopRequest()) return stopped;
          const bool isDone = !hasReceived && !hasSent;
          self->hasDoneAnything_ = self->hasDoneAnything_ || !isDone;
          return Outcome::data(isDone && !self->mustLookAgain_, self->hasDoneAnything_);
        });
  });
}

bool HxSyncAgent::takeStopRequest() {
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
  if (!isPumping_) pump();
}

void HxSyncAgent::stopAutomaticSync() {
  log_.debug("stopAutomaticSync starting via %s", ":traceback:");
  shouldStop_ = true;
  if (isSyncing_->valueNow() != true) return;
  isSyncing_.set("pendingStop");
  if (!isPumping_) takeStopRequest();
}

void HxSyncAgent::pump() {
  pauseEnds_.cancel();
  if (isSyncing_->valueNow() == false) return;
  isPumping_ = true;
  triggersSeen_ = triggers_;
  syncUntilDoneP()
      ->whenResolvedDo([this](const Outcome& outcome) { rest(outcome); })
      ->attachTo(this);
}

void HxSyncAgent::rest(const Outcome& outcome) {
  isPumping_ = false;
  if (outcome.isCanceled() || takeStopRequest()) return;
  if (triggers_ != triggersSeen_) return pump();
  if (trigger_) return;
  pause_ = !outcome.isData() ? pause_ * 2 : outcome[0] == true ? kShortestPause : pause_ * 1.5;
  pause_ = std::min(pause_, kLongestPause);
  pauseEnds_ = HxTimer::Alarm(HxTimer::dueTick(pause_), [this](HxTimer::End end) {
    if (end == HxTimer::End::due) pump();
  });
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
