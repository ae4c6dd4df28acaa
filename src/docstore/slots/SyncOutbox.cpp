#include "docstore/slots/SyncOutbox.h"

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

Promise<void> SyncOutbox::putP(const Table& documents) {
  Table ids;
  for (const Value& document : documents.items()) ids.append(document.table()["_id"]);
  return store_->docValuesP(ids, agreedSlot_)
      ->mapDataP([self = Ref(this), documents](const Table& agreed) {
        // Most documents have just been received. What was put in of them before is out of date.
        Table changed, unchanged;
        for (const Value& value : documents.items()) {
          const Table document = value.table();
          const Value& id = document["_id"];
          if (SyncMerge::statusOf(document, self->agent_)["conflicts"].isAbsent() &&
              !SyncMerge::updateFor(self->agent_, document, agreed[id].table())) {
            unchanged.append(Table{{"_id", id}, {"_slot", self->slot_}});
          } else {
            changed.append(document);
          }
        }
        return self->store_->quietlyDeleteSlotsP(unchanged)->mapDataP([self, changed] {
          return Promise<void>(LkPromises::allP(
              [self](const Table& document) { return self->putOneP(document); }, changed));
        });
      });
}

Promise<void> SyncOutbox::putOneP(const Table& document) {
  const Promise<void> nothing = Outcome::data(true);
  const Value conflicts = SyncMerge::statusOf(document, agent_)["conflicts"];
  log_.debug("putOneDocumentInOutboxP %s\n\nconflicts = %s", document, conflicts);
  if (isRefused(document, agent_)) return nothing;
  if (!SyncMerge::isSettled(document, agent_)) {
    holdBack(document);
    return nothing;
  }
  const std::string id(document["_id"].text());
  return store_->copySlotToSlotP(id, "main", slot_)
      ->mapDataP([self = Ref(this), id, conflicts, nothing] {
        if (conflicts.isAbsent()) return nothing;
        return Promise<void>(self->store_->applyOverlayP(
            SyncMerge::statusOverlay(id, self->agent_, {{"conflicts", removed()}})));
      });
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

Promise<bool> SyncOutbox::sendP() {
  hasSent_ = false;
  return LkPromises::repeatUntilP([self = Ref(this)] { return self->sendBatchP(); })
      ->mapDataP([self = Ref(this)] { return self->hasSent_; });
}

/// Gives whether there is nothing left.
Promise<bool> SyncOutbox::sendBatchP() {
  const int most = peer_->maxUpdatesPerSend();
  if (most < 1)
    return Outcome::error(
        formatText("HxSyncAgent: sync peer returned invalid response to :maxUpdatesPerSend call: "
                   "%s (must be a positive integer)",
                   most));
  log_.debug("sendUpdatesP_imp outboundContinueFrom = %s", from_);
  return store_->changedDocsP({{"fromChangeCounter", from_}, {"slot", slot_}, {"limit", most}})
      ->mapDataP([self = Ref(this)](const Table& page) -> Resolved<bool> {
        self->log_.debug("sendUpdatesP_imp possibleOutboundDocs = %s", page);
        self->isEmpty_ = page.length() == 0;
        if (self->isEmpty_) {
          self->from_ = page["continueFrom"];
          return true;
        }
        Table documents;
        for (const Value& outgoing : page.items()) documents.set(outgoing.table()["_id"], outgoing);
        return LkPromises::mapArrayP(
                   [self](const Table& outgoing) { return self->updateP(outgoing); }, page)
            ->mapDataP([self, documents](const Table& found) -> Promise<void> {
              Table updates;
              for (const Value& update : found.items())
                if (update.isTable()) updates.append(update);
              if (updates.empty()) return Outcome::data(true);
              self->hasSent_ = true;
              self->log_.info("syncPeer:sendUpdatesP %s\n\n", updates);
              return self->peer_->sendUpdatesP(updates)->mapDataP(
                  [self, updates, documents](const Table& refusals) {
                    return self->settleP(updates, refusals, documents);
                  });
            })
            ->mapDataP([self, page] {
              self->log_.debug("sendOutboundChanges new outboundContinuefrom = %s",
                               page["continueFrom"]);
              self->from_ = page["continueFrom"];
              return false;
            });
      });
}

/// False when there is nothing to tell the peer.
Promise<Value> SyncOutbox::updateP(const Table& outgoing) {
  const std::string id(outgoing["_id"].text());
  return store_->docValueP(id, agreedSlot_)
      ->mapDataP([self = Ref(this), id, outgoing](const Table& agreed) -> Promise<Value> {
        const std::optional<Table> update = SyncMerge::updateFor(self->agent_, outgoing, agreed);
        self->log_.debug("convertOutboxDocToUpdateP generated updateDoc = %s", update);
        if (update) return Outcome::data(*update);
        return self->store_->quietlyDeleteSlotP(id, self->slot_)->mapDataP([] {
          return Value(false);
        });
      });
}

Promise<void> SyncOutbox::settleP(const Table& updates, const Table& refusals,
                                  const Table& documents) {
  log_.debug("syncPeer:sendUpdatesP responded with %s\n\n", refusals);
  size_t refused = 0, failed = 0;
  for (const Value& update : updates.items()) {
    const Value& refusal = refusals[update.table()["_id"]];
    refused += !refusal.isAbsent();
    failed += !refusal.isAbsent() && !isEarly(refusal) && !isReplaced(refusal);
  }
  if (!refusals.empty() && refused == 0)
    return Outcome::error("sync peer returned a table that did not have any errors");
  return LkPromises::allP(
             [self = Ref(this), refusals, documents](const Table& update) {
               const std::string id(update["_id"].text());
               const Value& refusal = refusals[id];
               return refusal.isAbsent()    ? self->acceptP(id)
                      : isReplaced(refusal) ? self->replaceP(documents[id].table(), refusal)
                                            : self->refuseP(documents[id].table(), refusal);
             },
             updates)
      ->mapDataP([hasFailed = failed > 0]() -> Promise<void> {
        if (hasFailed) return Outcome::error("sync peer rejected one or more documents");
        return Outcome::data(true);
      });
}

Promise<void> SyncOutbox::acceptP(const std::string& id) {
  return store_->copySlotToSlotP(id, slot_, agreedSlot_)
      ->mapDataP(
          [self = Ref(this), id] { return self->store_->quietlyDeleteSlotP(id, self->slot_); })
      ->mapDataP([self = Ref(this), id] {
        return Promise<void>(self->store_->applyOverlayP(SyncMerge::statusOverlay(
            id, self->agent_,
            {{"accepted", LkDate::timeInIso8601Format()}, {"error", removed()}})));
      });
}

/// Leaves the place to the peer's document, unless that was deleted here: this has to be sent
/// first.
Promise<void> SyncOutbox::replaceP(const Table& outgoing, const Value& refusal) {
  return store_->docValueP(refusal.table()["replacedBy"].text())
      ->mapDataP([self = Ref(this), outgoing, refusal](const Table& other) {
        if (!other["_deleted"].isTrue()) return self->dropP(outgoing["_id"].toText());
        return self->refuseP(outgoing,
                             Table{{"message", refusal.table()["message"]}, {"isEarly", true}});
      });
}

/// Deletes a document that the peer never had, or has no more: there is nothing to tell it.
Promise<void> SyncOutbox::dropP(const std::string& id) {
  auto deletionIn = [&](std::string_view slot) {
    return Table{{"_id", id}, {"_slot", slot}, {"_deleted", true}};
  };
  return store_->setDocValueP(deletionIn(agreedSlot_))
      ->mapDataP([store = store_, deletion = deletionIn("main")] {
        return store->applyOverlaysP(Table::list({Table{{"overlay", deletion}}}));
      })
      ->mapDataP(
          [self = Ref(this), id] { return self->store_->quietlyDeleteSlotP(id, self->slot_); });
}

Promise<void> SyncOutbox::refuseP(const Table& outgoing, const Value& refusal) {
  const std::string id(outgoing["_id"].text());
  Table error = refusal.isTable() ? refusal.table().copy() : Table{{"message", refusal}};
  error.set("time", LkDate::timeInIso8601Format());
  if (isEarly(refusal)) {
    // By its note the document gets behind all those that wait now.
    const Value before = derefOpt(SyncMerge::statusOf(outgoing, agent_)["error"], "tries");
    const double tries = before.isNumber() ? before.number() + 1 : 1;
    error.set("tries", tries);
    if (tries >= kTriesWhenEarly) error.set("permanent", true);
  }
  if (error["permanent"].isTrue()) error.set("version", outgoing["_hash"]);
  error.set("_replace", true);
  // What may have arrived without an answer stays until the peer's next value tells.
  const bool isAnswered = error["permanent"].isTrue() || isEarly(refusal);
  const Promise<void> dropped =
      isAnswered ? Promise<void>(store_->quietlyDeleteSlotP(id, slot_)) : Outcome::data(true);
  return dropped->mapDataP([self = Ref(this), id, error] {
    return Promise<void>(self->store_->applyOverlayP(
        SyncMerge::statusOverlay(id, self->agent_, {{"accepted", removed()}, {"error", error}})));
  });
}

}  // namespace talvo
