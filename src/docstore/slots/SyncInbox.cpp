#include "docstore/slots/SyncInbox.h"

#include "docstore/SpecialKeys.h"
#include "docstore/slots/DocumentFormat.h"
#include "docstore/slots/HxDocStoreMessages.h"
#include "docstore/slots/HxTableMerge.h"
#include "docstore/slots/SyncMerge.h"

namespace talvo {

namespace {

constexpr int kMostAtOnce = 50;  // each document needs two writes

bool isNestedDeeper(const Table& table, int levels) {
  if (levels == 0) return true;
  for (auto [key, value] : table)
    if (value.isTable() && isNestedDeeper(value.table(), levels - 1)) return true;
  return false;
}

/// Returns why a document can't be stored; empty if it can.
std::string faultOf(const Table& document) {
  if (isNestedDeeper(document, HxTableMerge::kDeepest)) return "it is nested too deep";
  try {
    DocumentFormat::prepare("bulkSetDocValue", document);
    return "";
  } catch (const Error& error) {
    return error.message();
  }
}

/// Returns whether a write failed because somebody else had changed the document since it was read.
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
    record = fieldsOf(item);
  }
  record.set("_id", item["_id"]);
  record.set("_slot", slot_);
  record.set("_syncStatus", Table{{agent_, status}});
  record.set("_serverProvidedMetadata", item["_serverProvidedMetadata"]);
  return record;
}

Running<Table> SyncInbox::putP(Table documents) {
  isEmpty_ = false;
  Table batch, refused;
  for (const Value& document : documents.items()) {
    const Table record = recordOf(document.table());
    if (const std::string fault = faultOf(record); !fault.empty()) {
      refused.append(Table{{"docId", record["_id"]}, {"error", fault}});
      continue;
    }
    batch.append(record);
    if (batch.length() == HxDocStoreMessages::kMostInBulk)
      co_await store_->bulkSetDocValueP(std::exchange(batch, Table()));
  }
  if (!batch.empty()) co_await store_->bulkSetDocValueP(batch);
  co_return refused;
}

Running<void> SyncInbox::reconcileP() {
  do {
    const Table page = co_await store_->changedDocsP(
        {{"fromChangeCounter", from_}, {"slot", slot_}, {"idsOnly", true}, {"limit", kMostAtOnce}});
    co_await mergeP(Table::list(page.items()));
    isEmpty_ = page.length() == 0;
    // A document that was replaced meanwhile has a higher number, and is found in a later page.
    from_ = page["continueFrom"];
  } while (!isEmpty_);
}

Promise<void> SyncInbox::mergeP(Table ids) {
  const Outcome outcome = co_await settled(mergeBatchP(ids));
  if (outcome.isError() && (ids.length() > 1 || isCollision(outcome))) {
    // Merge each document alone: one that was changed meanwhile, or can't be written, must not hold
    // up the others.
    co_await LkPromises::allP([this](const Value& id) { return mergeP(Table::list({id})); }, ids);
  } else {
    co_await outcome;
  }
}

/// Merges several documents at once. Several clients may do this at the same time. So each reads
/// the inbox last, and merges only what is still there.
Promise<void> SyncInbox::mergeBatchP(Table ids) {
  const Table main = co_await store_->docValuesP(ids, "main");
  const Table agreed = co_await store_->docValuesP(ids, agreedSlot_);
  const Table sent = co_await store_->docValuesP(ids, agent_ + "-outbox");
  const Table incoming = co_await store_->docValuesP(ids, slot_);
  Table merged, done;
  for (auto [id, value] : incoming) {
    const Table received = value.table();
    if (received["_changeCounter"].isAbsent()) continue;  // missing or damaged
    mergeInto(merged, received, main[id].table(),
              SyncMerge::agreedAfterLostResponse(received, sent[id].table(), agreed[id].table()));
    // An older copy in the outbox would undo the peer's change.
    done.append(Table{{"_id", id}, {"_slot", agent_ + "-outbox"}});
    done.append(
        Table{{"_id", id}, {"_slot", slot_}, {"_changeCounter", received["_changeCounter"]}});
  }
  if (merged.empty()) co_return;
  // The inbox is emptied last, so that an interrupted merge is repeated.
  co_await store_->bulkSetDocValueP(merged);
  co_await store_->quietlyDeleteSlotsP(done);
}

void SyncInbox::mergeInto(Table& documents, const Table& incoming, const Table& main,
                          const Table& agreed) {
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
  documents.append(merged);
  documents.append(newlyAgreed);
}

}  // namespace talvo
