/*
 * Gives the app access to one overlay store: it checks arguments, turns calls into messages for a
 * worker thread, and keeps the watched documents up to date. A new value of the change counter
 * leads to `refreshDocuments`, which requests the changes since `currentDocChangeCounter_`, and
 * `applyChanges` hands them to the documents. `isUpdatingDocValues_` lets one such request run at
 * a time. Single reads give a document its first value and repair it after an error; the addresses
 * in `unread_` wait for a retry by timer. The counter's behaviour must exist before a refresh,
 * which reads its present value.
 */
#include "docstore/overlay/ZuDocStore.h"

#include <algorithm>

#include "core/Format.h"
#include "core/HxArguments_uuid.h"
#include "core/Universe.h"
#include "docstore/RecoveringB.h"
#include "docstore/overlay/ZuDocStoreArguments.h"
#include "docstore/overlay/ZuDocStoreMessages.h"
#include "runtime/HxCapabilities.h"
#include "util/LkIdGenerator.h"

namespace talvo {

namespace Messages = ZuDocStoreMessages;

namespace {

/// Raises an Error if the app has chosen the slot store. Each thread checks this once, when it
/// opens its first store.
struct Permission final : ModuleState {
  Permission() {
    if (HxCapabilities::getCapability("ZuDocStore.disable"))
      throw Error("ZuDocStore disabled to force cutover to HxDocStore");
  }
};

bool isPrivate(std::string_view storeId) {
  return storeId.starts_with(":memory:") || storeId.starts_with(":temp:");
}

// Returns the id to use, or raises an Error. A bare ":memory:" or ":temp:" gets a number from the
// local counter, so with 7 it becomes ":memory:7". That longer form is accepted too and stays as
// it is.
std::string checkedId(std::string_view storeId) {
  if (storeId == ":memory:" || storeId == ":temp:")
    return std::string(storeId) + std::to_string(LkIdGenerator::localCounter());
  bool isValid = HxArguments_uuid::isUuid(storeId);
  if (isPrivate(storeId)) {
    // The search starts at 1 to skip the first colon. In ":temp:12" it finds the one at 5, and
    // "12" remains. The number can't be empty here, since the bare forms have returned above.
    std::string_view number = storeId.substr(storeId.find(':', 1) + 1);
    isValid = std::ranges::all_of(number, [](char c) { return c >= '0' && c <= '9'; });
  }
  if (!isValid)
    throw Error("ZuDocStore: catalogId '" + std::string(storeId) +
                "' must be ':memory:', ':temp:', or a 32-digit lowercase hex ID");
  return std::string(storeId);
}

/// Logs a write. The documents of users have a second log, which also tells who wrote them.
template <class... T>
void traceWrite(Log& log, std::string_view docType, const char* message, const T&... values) {
  log.debug(message, values...);
  // The combined text is a format again: the values fill the placeholders of the message, and the
  // last two arguments those after "via". The message therefore needs exactly as many placeholders
  // as there are values.
  if (docType == "user")
    LkLogging::log("ZuDocStore :: user")
        .debug(formatText("%s%s", message, "\n\nvia %s in thread %s"), values...,
               ":traceback:", ":thread:");
}

}  // namespace

ZuDocStore::ZuDocStore(std::string_view storeId)
    : catalogId_(checkedId(storeId)), log_(LkLogging::log("ZuDocStore")) {
  // This comes before the worker is made, so a refused store leaves no thread behind.
  Universe::current().state<Permission>();
  LkLogging::log("ZuDocStore :: init")
      .info("Creating new doc store ID %s in thread %s\n\nvia %s\n\n", catalogId_,
            ":thread:", ":traceback:");
  worker_ = make<HxWorkerThread>("ZuDocStoreEventProcessorImp", catalogId_);
  addCloseTarget(worker_);
  mustClose();
}

void ZuDocStore::onClose() {
  retry_.cancel();
  for (const Address& address : documents_.keys())
    if (VariableBehavior document = documents_.find(address)) document->close();
}

// Documents.

Promise<Value, Value> ZuDocStore::docValueOnceP(std::string_view docType, std::string_view docId,
                                                const Table& options) {
  // A bad argument is reported through the returned promise, not thrown, so callers have one place
  // to handle failures.
  if (auto fault = ZuDocStoreArguments::faultOf("ZuDocStore:docValueOnceP", docType, docId))
    return Outcome::error(*fault);
  return worker_->requestP(Messages::docValue(docType, docId, options));
}

Running<void> ZuDocStore::setServerValueP(std::string_view docType, std::string_view docId,
                                          const Table& value, const Table& options) {
  if (auto fault = ZuDocStoreArguments::faultOf("ZuDocStore:setServerValueP", docType, docId))
    return Outcome::error(*fault);
  traceWrite(log_, docType, "setServerValueP( %s, %s, %s, %s )", docType, docId, value, options);
  return writeP(Messages::setServerValue(docType, docId, value, options));
}

Running<Table> ZuDocStore::setServerValuesP(const Table& documents) {
  log_.debug("setServerValuesP( %s )", documents);
  return writeP(Messages::setServerValues(documents));
}

Running<void> ZuDocStore::applyOverlayToDocumentP(const Table& args) {
  return writeP(Messages::applyOverlay(checkedEdit(args)));
}

Running<void> ZuDocStore::applyOverlaysP(const Table& edits) {
  Table checked;
  // All edits are checked before the one message is sent. If a check throws, none of them is
  // written.
  for (const Value& edit : edits.items()) checked.append(checkedEdit(edit.table()));
  return writeP(Messages::applyOverlays(checked));
}

// Builds a new table from the five keys that the worker gets. Another key in `args` is dropped
// here, so a new option has to be added to this list as well.
Table ZuDocStore::checkedEdit(const Table& args) const {
  const Table docIds = docIdsOf(args);
  ZuDocStoreArguments::checkOverlayKeys("ZuDocStore:applyOverlayToDocument",
                                        args["overlay"].table());
  traceWrite(log_, args["docType"].text(), "applyOverlayToDocumentP( %s )", args);
  return {{"docType", args["docType"]},
          {"docIds", docIds},
          {"overlay", args["overlay"]},
          {"addRevTimestamp", args["addRevTimestamp"]},
          {"onlyWhile", args["onlyWhile"]}};
}

Promise<void> ZuDocStore::resolveConflictP(std::string_view docType, std::string_view docId,
                                           int64_t changeCounter, std::string_view resolveWith,
                                           const Table& overlay) {
  ZuDocStoreArguments::checkResolveWith(resolveWith);
  log_.debug("resolveConflictP( %s, %s, %s, %s )", docType, docId, changeCounter, resolveWith);
  return worker_->requestP(
      Messages::resolveConflict(docType, docId, changeCounter, resolveWith, overlay));
}

// Following documents: one request reads the changes of all documents that are watched here.

Behavior<Table, std::optional<bool>> ZuDocStore::docValueB(std::string_view docType,
                                                           std::string_view docId) {
  // The id comes first in an address, although the type comes first in the arguments.
  const Address address(docId, docType);
  VariableBehavior document = documents_.find(address);
  // A document that couldn't be read is read again.
  if (!document || document->isErrorNow()) {
    // The result isn't needed, but the call sets up the subscription that runs `refreshDocuments`.
    // Without it the document would get its first value and no later ones.
    docChangeCounterB();
    // After an error the same variable is used again, so those who already watch it also get the
    // new value.
    if (!document) {
      document = LkReactive::variableB();
      documents_.set(address, document.get());
    }
    readDocument(address);
  }
  return Behavior<Table, std::optional<bool>>(document->relayB(/*autoClose=*/true));
}

void ZuDocStore::readDocument(const Address& address) {
  const auto& [docId, docType] = address;
  docValueOnceP(docType, docId)
      ->whenResolvedDo([this, address](const Outcome& outcome) {
        VariableBehavior document = documents_.find(address);
        // While the read was under way, `applyChanges` may have set a value. That one is kept,
        // because the answer to this read may be older.
        bool isWaiting = document && (document->valuesNow().empty() || document->isErrorNow());
        if (!isWaiting) return;
        if (outcome.isData()) document->set(nextValues({}, outcome[0]));
        if (!outcome.isError()) return;
        document->setError(outcome[0]);
        // The watchers see the error now, and the address is remembered so that the next refresh
        // reads the document once more.
        unread_.insert(address);
        scheduleRefresh();
      })
      ->attachTo(this);
}

void ZuDocStore::refreshDocuments() {
  // The set is emptied before the loop, because a read that fails puts its address back into
  // `unread_`. Such an address then waits for the next refresh and doesn't disturb this loop.
  for (const Address& address : std::exchange(unread_, {}))
    if (documents_.find(address)) readDocument(address);
  // A change that arrives during a request isn't lost: `applyChanges` compares the counters at its
  // end and starts another refresh if necessary.
  if (isUpdatingDocValues_) return;
  Table docIds;
  for (const auto& [docId, docType] : documents_.keys()) docIds.append(docId);
  // Nobody watches a document, so the position moves to the present without a request. A document
  // that is watched later begins with a read of its own and doesn't need the older changes.
  if (docIds.empty()) {
    const Value counter = docChangeCounterB_->valueNow();
    if (counter.isNumber()) currentDocChangeCounter_ = counter.number();
    return;
  }
  isUpdatingDocValues_ = true;
  changedDocsP({{"fromChangeCounter", currentDocChangeCounter_}, {"docs", docIds}})
      ->whenResolvedDo([this](const Outcome& outcome) { applyChanges(outcome); })
      ->attachTo(this);
}

void ZuDocStore::applyChanges(const Outcome& outcome) {
  // Reset first, as the call at the end of this method would otherwise return without a request.
  isUpdatingDocValues_ = false;
  if (outcome.isCanceled()) return;
  const Value counter = docChangeCounterB_->valueNow();
  if (outcome.isData()) {
    const Table page = outcome[0].table();
    // The keys are views of texts in `page`, which must therefore outlive the map.
    std::map<std::string_view, Table> changes;  // by id
    for (const Value& changed : page.items())
      changes.emplace(changed.table()["_docId"].text(), changed.table());
    // The loop goes over the watched addresses and not over the page, because the same id can be
    // watched under two types, and both need the change.
    for (const Address& address : documents_.keys())
      if (auto changed = changes.find(address.first); changed != changes.end())
        updateDocument(address, changed->second);
    const Value& next = page["continueFrom"];
    currentDocChangeCounter_ = next.isNumber() ? next.number() : 0;
  } else {
    log_.error("Failed to update doc values. :changedDocsP failed with error %s",
               outcome.message());
    for (const Address& address : documents_.keys()) {
      VariableBehavior document = documents_.find(address);
      if (!document) continue;
      // A document without a value is being read already, or will be.
      if (document->valueNow().isTable()) unread_.insert(address);
      document->setError(outcome[0]);
    }
    // The changes up to here are skipped, which is possible because the documents that had a value
    // are in `unread_` and will be read completely. It also keeps the last line from repeating the
    // failed request at once; the timer does that after a pause.
    if (counter.isNumber()) currentDocChangeCounter_ = counter.number();
    scheduleRefresh();
  }
  // A page may end before the latest change. With the counter at 30 and a page that continues from
  // 20, the next request starts at 20, and this stops once 30 is reached.
  if (counter.isNumber() && currentDocChangeCounter_ < counter.number()) refreshDocuments();
}

void ZuDocStore::updateDocument(const Address& address, const Table& changed) {
  VariableBehavior document = documents_.find(address);
  if (!document) return;
  const Value before = document->valueNow();
  const Value known = before.tableOrEmpty()["_changeCounter"];
  // A separate read may have been faster than the page. If the document already has counter 12, a
  // change with 11 or 12 is ignored, so values never go back. A document without a counter takes
  // the change.
  if (!known.isAbsent() && known.number() >= changed["_changeCounter"].number()) return;
  const auto& [docId, docType] = address;
  // Meanwhile the id may belong to a document of another type.
  const bool hasSameType = changed["_docType"] == docType;
  // Watchers of the former type then get a table with nothing but the id and their type, and not
  // the contents of the other document.
  document->set(
      nextValues(before, hasSameType ? changed : Table{{"_docId", docId}, {"_docType", docType}}));
}

/// Reads the documents again after a failure such as a full disk, even if nothing changes any more.
void ZuDocStore::scheduleRefresh() {
  retry_ = HxTimer::alarmAfter(kPauseAfterError, [this] {
    // Has to come first: it replaces a counter behaviour that has ended, and the refresh reads
    // that behaviour.
    docChangeCounterB();
    refreshDocuments();
  });
}

// Changes.

Behavior<int64_t> ZuDocStore::docChangeCounterB() {
  // A behaviour that has ended couldn't be read. Now it may be possible.
  if (!docChangeCounterB_ || docChangeCounterB_->isDone()) {
    Behavior counter = worker_->requestB(Messages::addDocChangeCounterRequest());
    docChangeCounterB_ = counter->calmB(0.25);
    addCloseTarget(counter.get());
    addCloseTarget(docChangeCounterB_.get());
    // The value passed in is ignored, since the refresh asks the behaviour for its present value.
    docChangeCounterB_->onDataB([this](double) { refreshDocuments(); });
  }
  return docChangeCounterB_->relayB();
}

Promise<int64_t> ZuDocStore::docChangeCounterP() {
  return worker_->requestP(Messages::docChangeCounter());
}
Promise<Table> ZuDocStore::changedDocsP(const Table& args) {
  return worker_->requestP(Messages::changedDocs(args));
}

Promise<int64_t> ZuDocStore::unseenFromP() { return worker_->requestP(Messages::unseenFrom()); }
Promise<void> ZuDocStore::beginToFollowP() { return worker_->requestP(Messages::beginToFollow()); }

// Local state.

Promise<Value> ZuDocStore::localStateP(std::string_view name) {
  return worker_->requestP(Messages::localStateP(name));
}
Behavior<Value> ZuDocStore::localStateB(std::string_view name) {
  // The function may run again later, so it holds the worker and its own copy of the name; the
  // caller's view may be gone by then.
  Behavior state = recoveringB([worker = worker_, name = std::string(name)] {
    return worker->requestB(Messages::localStateB(name));
  });
  addCloseTarget(state.get());
  state.get()->keep(Ref<Closeable>(this));  // keeps this client open while somebody watches
  return state;
}
Running<void> ZuDocStore::setLocalStateP(std::string_view name, const Value& value) {
  return writeP(Messages::setLocalState(name, value));
}

// The rest.

Promise<Value> ZuDocStore::halt() {
  // Once the worker is closed or about to close, there is nothing to halt, and the caller gets an
  // empty result instead of a request to a closed worker.
  if (worker_->hasBeenOrWillBeClosed()) return nullptr;
  retire();
  return worker_->requestP(Messages::halt());
}
Promise<void> ZuDocStore::PERF_collectQueryPerformanceStats() {
  return writeP(Messages::PERF_collectQueryPerformanceStats());
}
Promise<void> ZuDocStore::PERF_dumpQueryPerformanceStats() {
  return writeP(Messages::PERF_dumpQueryPerformanceStats());
}
AnyPromise ZuDocStore::DEBUG_dumpCoverageP(const std::string& folder) {
  return worker_->requestP("DEBUG_dumpCoverageP", {folder})->runUntilDoneP();
}

}  // namespace talvo
