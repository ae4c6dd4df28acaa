#include "docstore/slots/SyncOutbox.h"

#include <algorithm>

#include "core/Format.h"
#include "core/LkTableUtils.h"
#include "docstore/slots/SyncMerge.h"
#include "util/LkDate.h"

namespace talvo {

namespace {

using LkTableUtils::derefOpt;

constexpr size_t kHeldBackShown = 20;
constexpr int kTriesWhenEarly = 5;

Table removed() { return {{"_delete", true}}; }

bool isEarly(const Value& refusal) { return derefOpt(refusal, "isEarly").isTrue(); }
bool isReplaced(const Value& refusal) { return derefOpt(refusal, "replacedBy").isText(); }

bool isRefused(const Table& document, std::string_view agent) {
  const Value error = SyncMerge::statusOf(document, agent)["error"];
  return derefOpt(error, "permanent").isTrue() && error.table()["version"] == document["_hash"];
}

}  // namespace

SyncOutbox::SyncOutbox(const Ref<HxDocStore>& store, const Ref<HxSyncPeer>& peer,
                       const std::string& agent, Log& log)
    : store_(store),
      peer_(peer),
      agent_(agent),
      slot_(agent + "-outbox"),
      agreedSlot_(agent + "-resolved"),
      log_(log) {}

Running<void> SyncOutbox::putP(Table documents) {
  Table ids;
  for (const Value& document : documents.items()) ids.append(document.table()["_id"]);
  const Table agreed = co_await store_->docValuesP(ids, agreedSlot_);
  // Most documents were changed by a merge just now, so there is nothing to send. Older copies of
  // these in the outbox are out of date.
  Table changed, unchanged, outdatedErrors;
  for (const Value& value : documents.items()) {
    const Table document = value.table();
    const Value& id = document["_id"];
    const Table status = SyncMerge::statusOf(document, agent_);
    if (status["conflicts"].isAbsent() &&
        !SyncMerge::updateFor(agent_, document, agreed[id].table())) {
      unchanged.append(Table{{"_id", id}, {"_slot", slot_}});
      // The peer has the change, but its response was lost. Or the user has undone the change.
      if (!status["error"].isAbsent())
        outdatedErrors.append(SyncMerge::statusOverlay(id, agent_, {{"error", removed()}}));
    } else {
      changed.append(document);
    }
  }
  co_await store_->quietlyDeleteSlotsP(unchanged);
  for (const Value& overlay : outdatedErrors.items())
    co_await store_->applyOverlayP(overlay.table());
  for (const Value& document : changed.items()) co_await putOneP(document.table());
}

Promise<void> SyncOutbox::putOneP(Table document) {
  const Value conflicts = SyncMerge::statusOf(document, agent_)["conflicts"];
  log_.debug("putOneDocumentInOutboxP %s\n\nconflicts = %s", document, conflicts);
  if (isRefused(document, agent_)) co_return;
  if (!SyncMerge::isSendable(document, agent_)) co_return holdBack(document);
  const std::string id = document["_id"].toText();
  co_await store_->copySlotToSlotP(id, "main", slot_);
  if (!conflicts.isAbsent())
    co_await store_->applyOverlayP(
        SyncMerge::statusOverlay(id, agent_, {{"conflicts", removed()}}));
}

void SyncOutbox::holdBack(const Table& document) {
  heldBack_.push_back(Table{{"docId", document["_id"]},
                            {"docType", document["type"]},
                            {"time", LkDate::timeInIso8601FormatWithTimeZone()},
                            {"newDoc", document},
                            {"conflicts", SyncMerge::statusOf(document, agent_)["conflicts"]}});
  if (heldBack_.size() > kHeldBackShown) heldBack_.pop_front();
}

Table SyncOutbox::heldBack() const {
  Table list;
  for (const Value& entry : heldBack_) list.append(entry);
  return list;
}

Running<bool> SyncOutbox::sendP() {
  const Outcome outcome = co_await settled(sendAllP());
  hasSentAll_ = outcome.isData();
  co_return outcome;
}

Promise<bool> SyncOutbox::sendAllP() {
  bool hasSent = false;
  while (true) {
    const int most = peer_->maxUpdatesPerSend();
    if (most < 1)
      co_return Outcome::error(
          formatText("HxSyncAgent: sync peer returned invalid response to :maxUpdatesPerSend call: "
                     "%s (must be a positive integer)",
                     most));
    const Table page = co_await store_->changedDocsP(
        {{"fromChangeCounter", from_}, {"slot", slot_}, {"limit", most}});
    isEmpty_ = page.length() == 0;
    if (!isEmpty_ && co_await sendBatchP(page)) hasSent = true;
    from_ = page["continueFrom"];
    if (isEmpty_) co_return hasSent;
  }
}

/// Sends one batch. Returns whether there was anything to send.
Promise<bool> SyncOutbox::sendBatchP(Table documents) {
  Table sent, updates;
  for (const Value& value : documents.items()) {
    const Table document = value.table();
    const std::string id = document["_id"].toText();
    const Table agreed = (co_await store_->docValuesP(Table::list({id}), agreedSlot_))[id].table();
    log_.debug("convertOutboxDocToUpdateP\n\noutboxDoc = %s\n\nresolvedDocValue = %s\n\n", document,
               agreed);
    const std::optional<Table> update = SyncMerge::updateFor(agent_, document, agreed);
    log_.debug("convertOutboxDocToUpdateP generated updateDoc = %s", update);
    if (update) {
      sent.append(document);
      updates.append(*update);
    } else {
      co_await removeP(document);
    }
  }
  log_.debug("sendUpdatesP updates = %s", updates);
  if (updates.empty()) co_return false;

  log_.info("syncPeer:sendUpdatesP %s\n\n", updates);
  const Promise<Table> answer = peer_->sendUpdatesP(updates);
  const Outcome outcome = co_await settled(answer);
  log_.debug("syncPeer:sendUpdatesP responded with status = %s\n\nperDocStatus = %s\n\n",
             outcome.status(), outcome[0]);
  co_await handleResponseP(sent, co_await answer);
  co_return true;
}

Promise<void> SyncOutbox::handleResponseP(Table documents, Table refusals) {
  auto refusalOf = [&](const Value& document) { return refusals[document.table()["_id"]]; };
  auto isAccepted = [&](const Value& document) { return refusalOf(document).isAbsent(); };
  if (!refusals.empty() && std::ranges::all_of(documents.items(), isAccepted))
    co_await Outcome::error("sync peer returned a table that did not have any errors");

  bool hasFailed = false;
  for (const Value& document : documents.items()) {
    const Value refusal = refusalOf(document);
    if (refusal.isAbsent()) {
      co_await recordAcceptanceP(document.table());
    } else if (isReplaced(refusal)) {
      co_await deleteReplacedP(document.table(), refusal.table());
    } else {
      co_await recordRefusalP(document.table(), refusal);
      hasFailed = hasFailed || !isEarly(refusal);
    }
  }
  if (hasFailed) co_await Outcome::error("sync peer rejected one or more documents");
}

Promise<void> SyncOutbox::recordAcceptanceP(Table document) {
  Table agreed = document.copy();
  for (const char* condition : {"_changeCounter", "_hash"}) agreed.set(condition, {});
  agreed.set("_slot", agreedSlot_);
  co_await store_->setDocValueP(agreed);
  co_await removeP(document);
  co_await store_->applyOverlayP(SyncMerge::statusOverlay(
      document["_id"], agent_,
      {{"accepted", LkDate::timeInIso8601Format()}, {"error", removed()}}));
}

/// Removes a document from the outbox, unless a newer version was put there since it was sent, such
/// as its deletion.
Promise<void> SyncOutbox::removeP(const Table& document) {
  return store_->quietlyDeleteSlotsP(
      Table::list({Table{{"_id", document["_id"]},
                         {"_slot", slot_},
                         {"_changeCounter", document["_changeCounter"]}}}));
}

/// Deletes a document for which the peer has another one. If that other one was deleted here, its
/// deletion has to be sent first, and the document waits.
Promise<void> SyncOutbox::deleteReplacedP(Table document, Table refusal) {
  const Table other = co_await store_->docValueP(refusal["replacedBy"].text());
  if (other["_deleted"].isTrue()) {
    co_await recordRefusalP(document, Table{{"message", refusal["message"]}, {"isEarly", true}});
  } else {
    co_await deleteLocallyP(document["_id"].toText());
  }
}

/// Deletes a document that the peer never had or no longer has, without sending the deletion.
Promise<void> SyncOutbox::deleteLocallyP(std::string id) {
  auto deletionIn = [&](std::string_view slot) {
    return Table{{"_id", id}, {"_slot", slot}, {"_deleted", true}};
  };
  co_await store_->setDocValueP(deletionIn(agreedSlot_));
  co_await store_->applyOverlaysP(Table::list({Table{{"overlay", deletionIn("main")}}}));
  co_await store_->quietlyDeleteSlotP(id, slot_);
}

Promise<void> SyncOutbox::recordRefusalP(Table document, Value refusal) {
  const std::string id = document["_id"].toText();
  Table error = refusal.isTable() ? refusal.table().copy() : Table{{"message", refusal}};
  error.set("time", LkDate::timeInIso8601Format());
  if (isEarly(refusal)) {
    // Noting the error gives the document a new number, so that it is sent after all that wait now.
    // While the peer fails to take other documents, this one may wait for them, so the try doesn't
    // count.
    const Value before = derefOpt(SyncMerge::statusOf(document, agent_)["error"], "tries");
    const double tries = (before.isNumber() ? before.number() : 0) + (hasSentAll_ ? 1 : 0);
    error.set("tries", tries);
    if (tries >= kTriesWhenEarly) error.set("permanent", true);
  }
  const bool isPermanent = error["permanent"].isTrue();
  if (isPermanent) error.set("version", document["_hash"]);
  error.set("_replace", true);
  // A document that may have arrived without a response stays until the peer's next value shows
  // whether it did.
  if (isPermanent || isEarly(refusal)) co_await removeP(document);
  co_await store_->applyOverlayP(
      SyncMerge::statusOverlay(id, agent_, {{"accepted", removed()}, {"error", error}}));
}

}  // namespace talvo
