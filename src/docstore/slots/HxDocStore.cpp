#include "docstore/slots/HxDocStore.h"

#include "core/Format.h"
#include "core/HxArguments.h"
#include "core/HxUnknown.h"
#include "docstore/FieldPath.h"
#include "docstore/HxZuDocStorePath.h"
#include "docstore/PageRequest.h"
#include "docstore/RecoveringB.h"
#include "docstore/slots/DocumentFormat.h"
#include "docstore/slots/HxDocStoreMessages.h"
#include "util/LkDate.h"
#include "util/LkIdGenerator.h"
#include "util/LkPathUtils.h"

namespace talvo {

namespace Messages = HxDocStoreMessages;

namespace {

/// Raises an Error if one of the texts is empty.
void checkTexts(const Values& texts) {
  for (const Value& text : texts) HxArguments::check(text, {"+string"});
}

/// Returns whether a behaviour can be shared with the next caller. If it has ended or is in error,
/// its value couldn't be read, and a new one has to try again.
bool isReadable(const AnyBehavior& behavior) {
  return behavior && !behavior->isDone() && !behavior->isErrorNow();
}

}  // namespace

Ref<HxDocStore> HxDocStore::ofCatalog(std::string_view catalogId) {
  return make<HxDocStore>(
      Key(), LkPathUtils::child(HxZuDocStorePath::folderOf(Uuid(catalogId)), "database"));
}

Ref<HxDocStore> HxDocStore::atPath(std::string_view path) {
  checkTexts({path});
  std::string own(path);
  if (path == ":memory:" || path == ":temp:") own += std::to_string(LkIdGenerator::localCounter());
  return make<HxDocStore>(Key(), own);
}

HxDocStore::HxDocStore(Key, std::string path)
    : path_(std::move(path)),
      log_(LkLogging::log(toText())),
      worker_(make<HxWorkerThread>("HxDocStoreMessageProcessor", path_)) {
  addCloseTarget(worker_);
  mustClose();
  HxDiagnosticLog::addLogProvider(this, [this] { return sendDiagnosticLogData(); });
}

void HxDocStore::onClose() { log_.info("doc store closing"); }

template <class R>
AnswerAs<R> HxDocStore::requestP(const char* operation, Asked<R> message) {
  AnswerAs<R> answer = worker_->requestP(std::move(message));
  if (log_.level() > Log::Level::DEBUG) return answer;
  return answer->observeP([&log = log_, operation](const Outcome& outcome) {
    log.debug("\n\ndocStore:%s resolved with %s, %s %s %s", operation, outcome.status(), outcome[0],
              outcome[1], outcome[2]);
  });
}

Promise<Table> HxDocStore::docValueP(std::string_view docId, std::string_view slot) {
  checkTexts({docId, slot});
  log_.info("\n\ndocStore:docValueP( %s, %s )", docId, slot);
  return requestP("docValueP", Messages::docValue(docId, slot));
}

Promise<Table> HxDocStore::docValuesP(const Table& docIds, std::string_view slot) {
  constexpr size_t kMost = PageRequest::kMostDocuments;  // further ones would seem to be missing
  if (docIds.empty()) return Outcome::data(Table());
  if (docIds.length() > kMost)
    return Outcome::error(formatText("HxDocStore:docValuesP: %d ids are too many (at most %d)",
                                     docIds.length(), kMost));
  return changedDocsP({{"fromChangeCounter", 0}, {"slot", slot}, {"docs", docIds}})
      ->mapDataP([docIds, slot = std::string(slot)](const Table& page) {
        Table documents;
        for (const Value& id : docIds.items())
          documents.set(id, DocumentFormat::emptyDocument(id.text(), slot));
        for (const Value& document : page.items()) documents.set(document.table()["_id"], document);
        return documents;
      });
}

Behavior<Table> HxDocStore::docValueB(std::string_view docId, std::string_view slot) {
  checkTexts({docId, slot});
  log_.info("\n\ndocStore:docValueB( %s, %s )", docId, slot);
  std::string key = DocumentFormat::keyOf(docId, slot);
  Behavior document = documents_.find(key);
  if (!isReadable(document)) {
    document = recoveringB([worker = worker_, id = std::string(docId), slot = std::string(slot)] {
      return worker->requestB(Messages::docValueB(id, slot), HxUnknown::value());
    });
    documents_.put(key, document);
    addCloseTarget(document.get());
    document.get()->keep(Ref<Closeable>(this));  // keeps this handle open while somebody watches
  }
  return document->relayB(/*autoClose=*/true);
}

Behavior<Value> HxDocStore::fieldValueB(std::string_view docId, std::string_view fieldPath,
                                        std::string_view slot) {
  checkTexts({docId, fieldPath, slot});
  log_.info("\n\ndocStore:fieldValueB( %s, %s, %s )", docId, fieldPath, slot);
  std::string key = DocumentFormat::keyOf(docId, slot) + '\0' + std::string(fieldPath);
  Behavior field = fields_.find(key);
  if (!isReadable(field)) {
    FieldPath path("HxDocStore:fieldValueB", fieldPath);
    field =
        docValueB(docId, slot)->mapB([path](const Table& document) { return path.in(document); });
    fields_.put(key, field);
  }
  return field->relayB();
}

Promise<int64_t> HxDocStore::docChangeCounterP() {
  log_.info("\n\ndocStore:docChangeCounterP()");
  return requestP("docChangeCounterP", Messages::docChangeCounter());
}

Behavior<int64_t> HxDocStore::docChangeCounterB() {
  log_.info("\n\ndocStore:docChangeCounterB()");
  if (!isReadable(docChangeCounterB_)) {
    docChangeCounterB_ = worker_->requestB(Messages::docChangeCounterB(), HxUnknown::value());
    addCloseTarget(docChangeCounterB_.get());
  }
  return docChangeCounterB_->relayB();
}

Promise<Table> HxDocStore::changedDocsP(const Table& options) {
  log_.info("\n\ndocStore:changedDocsP( %s )", options);
  return requestP("changedDocsP", Messages::changedDocs(options));
}

Promise<int64_t> HxDocStore::unseenFromP() {
  return requestP("unseenFromP", Messages::unseenFrom());
}
Promise<void> HxDocStore::beginToFollowP() {
  return requestP("beginToFollowP", Messages::beginToFollow());
}

Running<std::string> HxDocStore::setDocValueP(const Table& document) {
  log_.info("\n\ndocStore:setDocValueP( %s )\n\nvia %s", document, ":traceback:");
  return requestP("setDocValueP", Messages::setDocValue(document))
      ->observeP(recorder("setDocValueP"))
      ->runUntilDoneP();
}

Running<void> HxDocStore::bulkSetDocValueP(const Table& documents) {
  log_.info("\n\ndocStore:bulkSetDocValueP( %s )\n\nvia %s", documents, ":traceback:");
  return requestP("bulkSetDocValueP", Messages::bulkSetDocValue(documents))
      ->observeP(recorder("bulkSetDocValueP"))
      ->runUntilDoneP();
}

std::function<void(const Outcome&)> HxDocStore::recorder(const char* operation) {
  return [operation, self = Weak<HxDocStore>(this)](const Outcome& outcome) {
    constexpr size_t kMost = 10;
    if (outcome.isData() || !self) return;
    auto& errors = self.get()->recentErrors_[operation];
    errors.push_back(
        Table{{"time", LkDate::timeInIso8601FormatWithTimeZone()}, {"error", outcome.message()}});
    if (errors.size() > kMost) errors.pop_front();
  };
}

Running<std::string> HxDocStore::applyOverlayP(const Table& overlay) {
  log_.info("\n\ndocStore:applyOverlayP( %s )\n\nvia %s", overlay, ":traceback:");
  return requestP("applyOverlayP", Messages::applyOverlay(overlay))->runUntilDoneP();
}

Running<void> HxDocStore::applyOverlaysP(const Table& edits) {
  log_.info("\n\ndocStore:applyOverlaysP( %s )\n\nvia %s", edits, ":traceback:");
  return requestP("applyOverlaysP", Messages::applyOverlays(edits))->runUntilDoneP();
}

Running<std::string> HxDocStore::copySlotToSlotP(std::string_view docId, std::string_view fromSlot,
                                                 std::string_view toSlot) {
  checkTexts({docId, fromSlot, toSlot});
  log_.info("\n\ndocStore:copySlotToSlotP( %s, %s, %s )\n\nvia %s", docId, fromSlot, toSlot,
            ":traceback:");
  return requestP("copySlotToSlotP", Messages::copySlotToSlot(docId, fromSlot, toSlot))
      ->runUntilDoneP();
}

Running<void> HxDocStore::quietlyDeleteSlotP(std::string_view docId, std::string_view slot,
                                             std::optional<int64_t> changeCounter) {
  checkTexts({docId, slot});
  log_.info("\n\ndocStore:quietlyDeleteSlotP( %s, %s )", docId, slot);
  return requestP("quietlyDeleteSlotP", Messages::quietlyDeleteSlot(docId, slot, changeCounter))
      ->runUntilDoneP();
}

Running<void> HxDocStore::quietlyDeleteSlotsP(const Table& slots) {
  log_.info("\n\ndocStore:quietlyDeleteSlotsP( %s )", slots);
  return requestP("quietlyDeleteSlotsP", Messages::quietlyDeleteSlots(slots))->runUntilDoneP();
}

void HxDocStore::setLogLevel(std::string_view level) {
  log_.setLevel(level);
  log_.info("\n\ndocStore:setLogLevel( %s )", level);
}

std::optional<LogSection> HxDocStore::sendDiagnosticLogData() const {
  if (recentErrors_.empty()) return std::nullopt;
  Table errors;
  for (auto& [operation, list] : recentErrors_) {
    Table entries;
    for (const Value& error : list) entries.append(error);
    errors.set(operation, entries);
  }
  return LogSection{.name = "HxDocStore :: " + path_,
                    .id = "HxDocStore-" + path_,
                    .weight = 400,
                    .body = Table{{"recentErrors", errors}}};
}

AnyPromise HxDocStore::DEBUG_dumpCoverageP(const std::string& folder) {
  return worker_->requestP("DEBUG_dumpCoverage", {folder})->runUntilDoneP();
}

}  // namespace talvo
