#include "docstore/SyncInbox.h"

#include "docstore/DocumentFormat.h"
#include "docstore/SyncMerge.h"

namespace talvo {

namespace {

constexpr size_t kMostInBulk = 100;
constexpr int kMergedAtOnce = 5;
constexpr int kMostLevels = 20;  // that HxTableMerge compares

bool isNestedDeeper(const Table& table, int levels) {
  if (levels == 0) return true;
  for (auto [key, value] : table)
    if (value.isTable() && isNestedDeeper(value.table(), levels - 1)) return true;
  return false;
}

bool isStorable(const Table& document) {
  try {
    if (isNestedDeeper(document, kMostLevels)) throw Error("it is nested too deep");
    DocumentFormat::prepare("bulkSetDocValue", document);
    return true;
  } catch (const Error& error) {
    LkLogging::log("HxSyncAgent")
        .error("passing over document %s: %s", document["_id"], error.message());
    return false;
  }
}

/// Whether somebody else has written a document between reading and writing it.
bool isCollision(const Outcome& outcome) {
  return outcome.isError() && outcome.message().find(
                                  "does not match existing document change "
                                  "counter") != std::string::npos;
}

}  // namespace

SyncInbox::SyncInbox(const Ref<HxDocStore>& store, const std::string& agent, Log& log)
    : store_(store),
      agent_(agent),
      slot_(agent + "-inbox"),
      agreedSlot_(agent + "-resolved"),
      log_(log) {}

Table SyncInbox::recordOf(const Table& item) const {
  const bool isDeleted = item["_deleted"].isTrue();
  Table status{{"timestamp", item["_timestamp"]}};
  Table record;
  if (isDeleted) {
    status.set("deleted", true);
    record.set("_deleted", true);
  } else {
    for (auto [key, value] : item)
      if (!key.isText() || !key.text().starts_with('_')) record.set(key, value);
  }
  record.set("_id", item["_id"]);
  record.set("_slot", slot_);
  record.set("_syncStatus", Table{{agent_, status}});
  record.set("_serverProvidedMetadata", item["_serverProvidedMetadata"]);
  return record;
}

Promise<void> SyncInbox::putP(const Table& documents) {
  isEmpty_ = false;
  Table pages;
  for (size_t i = 0; i < documents.length(); i++) {
    if (i % kMostInBulk == 0) pages.append(Table());
    pages[pages.length()].table().append(recordOf(documents[i + 1].table()));
  }
  return Promise<void>(LkPromises::allP(
      [self = Ref(this)](const Table& records) { return self->writeP(records); }, pages));
}

Promise<void> SyncInbox::writeP(const Table& records) {
  Table storable;
  for (const Value& record : records.items())
    if (isStorable(record.table())) storable.append(record);
  return store_->bulkSetDocValueP(storable);
}

Promise<void> SyncInbox::reconcileP() {
  return Promise<void>(LkPromises::repeatUntilP([self = Ref(this)] {
    return self->store_->changedDocsP({{"fromChangeCounter", self->from_}, {"slot", self->slot_}})
        ->mapDataP([self](const Table& page) {
          return LkPromises::allP(
                     [self](const Table& incoming) { return self->reconcileP(incoming); }, page,
                     kMergedAtOnce)
              ->mapDataP([self, page] {
                self->isEmpty_ = page.length() == 0;
                // One that was replaced meanwhile has a higher number.
                self->from_ = page["continueFrom"];
                return self->isEmpty_;
              });
        });
  }));
}

Promise<void> SyncInbox::reconcileP(const Table& incoming) {
  const std::string id(incoming["_id"].text());
  return store_->docValueP(id)
      ->mapDataP([self = Ref(this), id, incoming](const Table& main) {
        return self->store_->docValueP(id, self->agreedSlot_)
            ->mapDataP([self, incoming, main](const Table& agreed) {
              return self->saveP(incoming, main, agreed);
            });
      })
      ->mapP([self = Ref(this), incoming](const Outcome& outcome) -> Promise<void> {
        return isCollision(outcome) ? self->reconcileP(incoming) : Promise<void>(outcome);
      });
}

/// The inbox comes last, so that a merge which was interrupted is done again.
Promise<void> SyncInbox::saveP(const Table& incoming, const Table& main, const Table& agreed) {
  auto [merged, newlyAgreed] = SyncMerge::merge(agent_, incoming, main, agreed);
  log_.debug("merging %s into %s, agreed %s: %s", incoming, main, agreed, merged);
  if (const Value conflicts = SyncMerge::statusOf(merged, agent_)["conflicts"];
      conflicts.isTable()) {
    Log& log = LkLogging::log("HxSyncAgent :: conflicts");
    log.info("**** CONFLICT DETECTED ****");
    log.info("existingResolvedSlotValue = %s", agreed);
    log.info("existingMainSlotValue = %s", main);
    log.info("inboxDoc = %s", incoming);
    log.info("conflicts = %s", conflicts);
    log.info("**** END OF CONFLICT LOG ****");
  }
  merged.set("_slot", "main");
  merged.set("_changeCounter", main["_empty"].isTrue() ? ":new:" : main["_changeCounter"]);
  newlyAgreed.set("_slot", agreedSlot_);
  return store_->setDocValueP(merged)
      ->mapDataP([store = store_, newlyAgreed] { return store->setDocValueP(newlyAgreed); })
      ->mapDataP([self = Ref(this), incoming] {
        return self->store_->quietlyDeleteSlotP(
            incoming["_id"].text(), self->slot_,
            static_cast<int64_t>(incoming["_changeCounter"].number()));
      });
}

}  // namespace talvo
