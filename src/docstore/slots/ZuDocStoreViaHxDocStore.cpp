/*
 * Offers the interface of the overlay store on top of the slot store, translating field names in
 * both directions. Values from the server pass through a SyncInbox, which merges them into the
 * slot "main" and keeps the agreed value in a slot of its own. Local edits go straight into "main"
 * as overlays. They aren't stored separately: they are found by comparing "main" with the agreed
 * value. Local state lives in another slot, apart from the documents.
 */
#include "docstore/slots/ZuDocStoreViaHxDocStore.h"

#include "core/HxUnknown.h"
#include "docstore/slots/HxTableMerge.h"

namespace talvo {

namespace {

// The inbox derives its slot names from this agent name, and valueAndEditsP reads
// "oldZuDocStore-resolved". With another name, values already stored under this one would no
// longer be found.
constexpr const char* kServer = "oldZuDocStore";
constexpr const char* kLocalState = "local";

struct Name {
  const char* inOverlays;
  const char* inSlots;
};
// Both conversions go through this table, so a pair added here is translated in either direction.
constexpr Name kNames[] = {
    {"_docId", "_id"}, {"_docType", "type"}, {"_zuCentralRevisionId", "zuCentralRevisionId"}};

/// Converts a document, or an overlay, from the overlay store's names to those of the slot store.
Table toSlots(std::string_view docType, const Value& docId, const Table& value) {
  // The names are looked up in `value`, not in `result`, where they have just been removed. For
  // example, {_zuCentralRevisionId = 7} becomes {zuCentralRevisionId = 7}.
  Table result = value.copy();
  for (auto [inOverlays, inSlots] : kNames) {
    result.set(inOverlays, {});
    if (!value[inOverlays].isAbsent()) result.set(inSlots, value[inOverlays]);
  }
  // The arguments win over an id or type within the value. Overlays get both too, so each one
  // names its document.
  result.set("_id", docId);
  result.set("type", docType);
  result.set("_zuMetadataUploadStatus", {});
  // Notes of the device, which are never sent.
  for (const char* note : {"_bump", "_conflict"}) {
    if (value[note].isAbsent()) continue;
    // {_bump = 3} becomes {_localOnly = {_bump = 3}}. Reading from `result` lets the second note
    // join the first, and the copy keeps the caller's nested table unchanged.
    Table notes = result["_localOnly"].tableOrEmpty().copy();
    notes.set(note, value[note]);
    result.set("_localOnly", notes);
    result.set(note, {});
  }
  return result;
}

// Also used for overlays. A name that the document lacks stays absent in the result.
Table fromSlots(const Table& document) {
  Table result = document.copy();
  for (auto [inOverlays, inSlots] : kNames) {
    result.set(inSlots, {});
    result.set(inOverlays, document[inSlots]);
  }
  for (const char* key : {"_slot", "_hash", "_empty"}) result.set(key, {});
  return result;
}

// Gives a missing document the requested type, so that callers get a `_docType` even if nothing is
// stored under the id.
Table withType(const Table& document, std::string_view docType) {
  Table result = document.copy();
  if (document["_empty"].isTrue()) result.set("type", docType);
  return result;
}

// The strings are taken by value because the coroutine still needs them after its first
// suspension, when a caller's views may have ended.
Promise<Value, Value> valueAndEditsP(HxDocStore& store, std::string docType, std::string docId) {
  const Table current = withType(co_await store.docValueP(docId), docType);
  const Table served =
      withType(co_await store.docValueP(docId, std::string(kServer) + "-resolved"), docType);
  // The edits are the overlay that leads from the served value to the current one. With {title =
  // "a", n = 1} served and {title = "b", n = 1} current, they are {title = "b"}.
  Table edits = HxTableMerge::createOverlay(served, current).copy();
  // These keys can differ between the two slots without an edit by the user.
  for (const char* key : {"_changeCounter", "type", "_syncStatus"}) edits.set(key, {});
  co_return {Value(fromSlots(current)), Value(fromSlots(edits))};
}

}  // namespace

ZuDocStoreViaHxDocStore::ZuDocStoreViaHxDocStore(const Ref<HxDocStore>& store,
                                                 std::string_view storeId)
    : store_(store),
      catalogId_(storeId),
      inbox_(make<SyncInbox>(store, kServer, LkLogging::log(toText()))) {}

// Documents.

Promise<Value, Value> ZuDocStoreViaHxDocStore::docValueOnceP(std::string_view docType,
                                                             std::string_view docId,
                                                             const Table& options) {
  // Thrown at the call itself, not delivered through the promise, because this function isn't a
  // coroutine.
  if (options["separateValues"].isTrue())
    throw Error("ZuDocStoreViaHxDocStore doesn't support separateValues option");
  return valueAndEditsP(*store_, std::string(docType), std::string(docId));
}

Behavior<Table, std::optional<bool>> ZuDocStoreViaHxDocStore::docValueB(std::string_view docType,
                                                                        std::string_view docId) {
  // `before` lives on between calls of the lambda, so each new value is passed on together with
  // the one shown before it. At the first call it is absent.
  auto read = [type = std::string(docType),
               before = Value()](const Value& document) mutable -> Packed {
    if (!document.isTable()) return {};
    Table shown = fromSlots(document.table());
    // Set from the argument, since a missing document has no type of its own.
    shown.set("_docType", type);
    return nextValues(std::exchange(before, shown), shown);
  };
  return Behavior<Table, std::optional<bool>>(AnyBehavior(store_->docValueB(docId))->mapB(read));
}

Running<void> ZuDocStoreViaHxDocStore::setServerValueP(std::string_view docType,
                                                       std::string_view docId, const Table& value,
                                                       const Table& options) {
  // Without `clearLocalOverlay`, the value goes through the normal merge, which keeps local edits.
  return mergeServerValueP(toSlots(docType, docId, value), options["clearLocalOverlay"].isTrue());
}

// A refused document doesn't hold up the others. It is reported in the returned list with its id
// and the reason.
Running<Table> ZuDocStoreViaHxDocStore::setServerValuesP(const Table& documents) {
  Table items;
  for (const Value& entry : documents.items()) {
    const Table document = entry.table();
    items.append(toSlots(document["docType"].text(), document["docId"], document["value"].table()));
  }
  return mergeServerValuesP(items);
}

// The values must be in the inbox before the merge starts. From then on an interruption loses
// nothing, as the next reconcileP finds them there. It also merges documents left waiting by an
// earlier call.
Running<Table> ZuDocStoreViaHxDocStore::mergeServerValuesP(Table documents) {
  const Table refused = co_await inbox_->putP(documents);
  co_await inbox_->reconcileP();
  co_return refused;
}

Running<void> ZuDocStoreViaHxDocStore::mergeServerValueP(Table document, bool replacesEdits) {
  if (replacesEdits) {
    // Write the new fields first: the merge then finds no edits that it would keep.
    const Table current = co_await store_->docValueP(document["_id"].text());
    // Suppose "a" was agreed, the user wrote "b" and the server sends "c". With "c" already in
    // "main", both sides of the merge are equal, so it finds no conflict. Notes that the new value
    // lacks are taken from the current document, or this write would lose them.
    Table replaced = document.copy();
    for (const char* note : {"_localOnly", "_serverProvidedMetadata", "_syncStatus"})
      if (replaced[note].isAbsent()) replaced.set(note, current[note]);
    replaced.set("_slot", "main");
    co_await store_->setDocValueP(replaced);
  }
  const Table refused = co_await mergeServerValuesP(Table::list({document}));
  // Only one document was passed in, so the first entry, at index 1, is the only one. It becomes
  // an error because this method returns no list.
  if (!refused.empty()) co_await Outcome::error(refused[1].table()["error"].text());
}

Running<void> ZuDocStoreViaHxDocStore::applyOverlayToDocumentP(const Table& args) {
  return applyOverlaysP(Table::list({args}));
}

// An edit for the documents a and b becomes two overlays, as each carries its own `_id`. Both get
// the same `onlyWhile`. The agreed value isn't touched, which is why the change later shows up as
// an edit.
Running<void> ZuDocStoreViaHxDocStore::applyOverlaysP(const Table& edits) {
  Table overlays;
  for (const Value& edit : edits.items()) {
    const Table args = edit.table(), docIds = docIdsOf(args);
    for (const Value& docId : docIds.items()) {
      Table overlay = toSlots(args["docType"].text(), docId, args["overlay"].table());
      overlay.set("_slot", "main");
      overlays.append(Table{{"overlay", overlay}, {"onlyWhile", args["onlyWhile"]}});
    }
  }
  return store_->applyOverlaysP(overlays);
}

Promise<void> ZuDocStoreViaHxDocStore::resolveConflictP(std::string_view, std::string_view, int64_t,
                                                        std::string_view, const Table&) {
  throw Error("unimplemented");
}

// Changes.

Behavior<int64_t> ZuDocStoreViaHxDocStore::docChangeCounterB() {
  // Reports 8 when the store's counter is 7, and no value while the store has no number.
  // docChangeCounterP adds the same 1, and the two must stay in step.
  return Behavior<int64_t>(
      AnyBehavior(store_->docChangeCounterB())->mapB([](const Value& counter) -> Value {
        return counter.isNumber() ? Value(counter.number() + 1) : Value();
      }));
}

Promise<int64_t> ZuDocStoreViaHxDocStore::docChangeCounterP() {
  return store_->docChangeCounterP()->mapDataP([](int64_t counter) { return counter + 1; });
}

// The slot is set after copying, so a `slot` given by the caller has no effect. Changes in the
// inbox, the agreed values or the local state aren't reported.
Promise<Table> ZuDocStoreViaHxDocStore::changedDocsP(const Table& args) {
  Table options = args.copy();
  options.set("slot", "main");
  return store_->changedDocsP(options)->mapDataP([](const Table& page) {
    // The loop carries over only the list entries, so `continueFrom` has to be copied by name.
    // Entries that aren't tables, such as bare ids, pass through unchanged.
    Table result{{"continueFrom", page["continueFrom"]}};
    for (const Value& entry : page.items())
      result.append(entry.isTable() ? Value(fromSlots(entry.table())) : entry);
    return result;
  });
}

// Local state.

Promise<Value> ZuDocStoreViaHxDocStore::localStateP(std::string_view name) {
  // Each state is a document whose id is the name, with the content in the field `value`.
  return store_->docValueP(name, kLocalState)->mapDataP([](const Table& document) {
    return document["value"];
  });
}

/// Follows a value of the local state. As in the overlay store, there is no value until it has been
/// read.
Behavior<Value> ZuDocStoreViaHxDocStore::localStateB(std::string_view name) {
  return Behavior<Value>(
      AnyBehavior(store_->fieldValueB(name, "value", kLocalState))->mapB([](const Value& value) {
        return HxUnknown::isUnknown(value) ? Value() : value;
      }));
}

Running<void> ZuDocStoreViaHxDocStore::setLocalStateP(std::string_view name, const Value& value) {
  // The wrapping document lets values that aren't tables be stored as well.
  return Promise<void>(
      store_->setDocValueP({{"_id", name}, {"_slot", kLocalState}, {"value", value}}));
}

Promise<Value> ZuDocStoreViaHxDocStore::halt() { throw Error("unimplemented"); }

}  // namespace talvo
