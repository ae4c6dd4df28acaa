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

/// Why a document can't be kept; empty if it can.
std::string faultOf(const Table& document) {
  if (isNestedDeeper(document, kMostLevels)) return "it is nested too deep";
  try {
    DocumentFormat::prepare("bulkSetDocValue", document);
    return "";
  } catch (const Error& error) {
    return error.message();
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

Promise<Table> SyncInbox::putP(const Table& documents) {
  isEmpty_ = false;
  Table refused;
  Table batches;
  for (const Value& document : documents.items()) {
    const Table record = recordOf(document.table());
    if (const std::string fault = faultOf(record); !fault.empty()) {
      refused.append(Table{{"docId", record["_id"]}, {"error", fault}});
      continue;
    }
    if (batches.empty() || batches[batches.length()].table().length() == kMostInBulk)
      batches.append(Table());
    batches[batches.length()].table().append(record);
  }
  return LkPromises::allP(
             [store = store_](const Table& batch) { return store->bulkSetDocValueP(batch); },
             batches)
      ->mapDataP([refused] { return refused; });
}

Promise<void> SyncInbox::reconcileP() {
  return Promise<void>(LkPromises::repeatUntilP([self = Ref(this)] {
    return self->store_->changedDocsP({{"fromChangeCounter", self->from_}, {"slot", self->slot_}})
        ->mapDataP([self](const Table& page) {
          return LkPromises::allP(
                     [self](const Table& incoming) {
                       return self->reconcileP(std::string(incoming["_id"].text()));
                     },
                     page, kMergedAtOnce)
              ->mapDataP([self, page] {
                self->isEmpty_ = page.length() == 0;
                // One that was replaced meanwhile has a higher number.
                self->from_ = page["continueFrom"];
                return self->isEmpty_;
              });
        });
  }));
}

/// Several clients may be at it: each merges only what still waits once it has read the rest.
Promise<void> SyncInbox::reconcileP(const std::string& id) {
  auto readP = [store = store_, id](std::string_view slot) { return store->docValueP(id, slot); };
  return readP("main")
      ->mapDataP([self = Ref(this), readP](const Table& main) {
        return readP(self->agreedSlot_)->mapDataP([self, readP, main](const Table& agreed) {
          return readP(self->slot_)->mapDataP([self, main, agreed](const Table& incoming) {
            const bool isGone = incoming["_empty"].isTrue();
            return isGone ? Promise<void>(Outcome::data(true))
                          : self->saveP(incoming, main, agreed);
          });
        });
      })
      ->mapP([self = Ref(this), id](const Outcome& outcome) -> Promise<void> {
        return isCollision(outcome) ? self->reconcileP(id) : Promise<void>(outcome);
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
  const std::string id(incoming["_id"].text());
  merged.set("_slot", "main");
  merged.set("_changeCounter", main["_empty"].isTrue() ? ":new:" : main["_changeCounter"]);
  newlyAgreed.set("_slot", agreedSlot_);
  return store_->setDocValueP(merged)
      ->mapDataP([store = store_, newlyAgreed] { return store->setDocValueP(newlyAgreed); })
      ->mapDataP([self = Ref(this), id] {
        // A copy of the old document would take the peer's change back.
        return self->store_->quietlyDeleteSlotP(id, self->agent_ + "-outbox");
      })
      ->mapDataP([self = Ref(this), id, incoming] {
        return self->store_->quietlyDeleteSlotP(
            id, self->slot_, static_cast<int64_t>(incoming["_changeCounter"].number()));
      });
}

}  // namespace talvo
