// Modules with which scripts use the stores of a library's documents, the sync of these stores, and
// the indexes over them.

#include "docstore/overlay/ZuDocStore.h"
#include "docstore/slots/HxDocStore.h"
#include "docstore/slots/HxSyncAgent.h"
#include "docstore/slots/HxTestSyncPeer.h"
#include "indexstore/HxIndexStore.h"
#include "tools/ToolsModules.h"
#include "tools/script/ScriptMethods.h"
#include "transfers/slots/HxZuSyncStatus.h"

namespace talvo {

namespace {

using Options = std::optional<Table>;  // std::nullopt if they are left out

void addOverlayStore(Module& module) {
  using Store = ZuDocStore;
  method(module, "make", [](std::string_view id) { return make<Store>(id); });
  method(module, "catalogId", [](Ref<Store> store) { return store->catalogId(); });
  method(module, "docValueOnceP",
         [](Ref<Store> store, std::string_view docType, std::string_view docId, Options options) {
           return store->docValueOnceP(docType, docId, options.value_or(Table()));
         });
  method(module, "docValueB", &Store::docValueB);
  method(module, "setServerValueP",
         [](Ref<Store> store, std::string_view docType, std::string_view docId, const Table& value,
            Options options) {
           return store->setServerValueP(docType, docId, value, options.value_or(Table()));
         });
  method(module, "setServerValuesP", &Store::setServerValuesP);
  method(module, "applyOverlayToDocumentP", &Store::applyOverlayToDocumentP);
  method(module, "applyOverlaysP", &Store::applyOverlaysP);
  method(module, "resolveConflictP",
         [](Ref<Store> store, std::string_view docType, std::string_view docId,
            int64_t changeCounter, std::string_view resolveWith, Options overlay) {
           return store->resolveConflictP(docType, docId, changeCounter, resolveWith,
                                          overlay.value_or(Table()));
         });
  method(module, "docChangeCounterP", &Store::docChangeCounterP);
  method(module, "docChangeCounterB", &Store::docChangeCounterB);
  method(module, "changedDocsP", &Store::changedDocsP);
  method(module, "localStateP", &Store::localStateP);
  method(module, "localStateB", &Store::localStateB);
  method(module, "setLocalStateP", &Store::setLocalStateP);
  method(module, "DEBUG_dumpCoverageP", &Store::DEBUG_dumpCoverageP);
  method(module, "close", &Closeable::close);
}

void addSlotStore(Module& module) {
  using Store = HxDocStore;
  using Slot = std::optional<std::string>;
  method(module, "ofCatalog", Store::ofCatalog);
  method(module, "atPath", Store::atPath);
  method(module, "path", [](Ref<Store> store) { return store->path(); });
  method(module, "docValueP", [](Ref<Store> store, std::string_view docId, Slot slot) {
    return store->docValueP(docId, slot.value_or("main"));
  });
  method(module, "docValuesP", [](Ref<Store> store, const Table& docIds, Slot slot) {
    return store->docValuesP(docIds, slot.value_or("main"));
  });
  method(module, "docValueB", [](Ref<Store> store, std::string_view docId, Slot slot) {
    return store->docValueB(docId, slot.value_or("main"));
  });
  method(module, "fieldValueB",
         [](Ref<Store> store, std::string_view docId, std::string_view fieldPath, Slot slot) {
           return store->fieldValueB(docId, fieldPath, slot.value_or("main"));
         });
  method(module, "docChangeCounterP", &Store::docChangeCounterP);
  method(module, "docChangeCounterB", &Store::docChangeCounterB);
  method(module, "changedDocsP", &Store::changedDocsP);
  method(module, "setDocValueP", &Store::setDocValueP);
  method(module, "bulkSetDocValueP", &Store::bulkSetDocValueP);
  method(module, "applyOverlayP", &Store::applyOverlayP);
  method(module, "applyOverlaysP", &Store::applyOverlaysP);
  method(module, "copySlotToSlotP", &Store::copySlotToSlotP);
  method(module, "quietlyDeleteSlotP", &Store::quietlyDeleteSlotP);
  method(module, "quietlyDeleteSlotsP", &Store::quietlyDeleteSlotsP);
  method(module, "setLogLevel", &Store::setLogLevel);
  method(module, "DEBUG_dumpCoverageP", &Store::DEBUG_dumpCoverageP);
  method(module, "close", &Closeable::close);
}

/// Converts rows to a list of lists.
Table listOf(const Rows& rows) {
  Table list;
  for (const Row& row : rows) {
    Table fields;
    for (size_t i = 0; i < row.size(); i++) fields.set(i + 1, row.value(i));
    list.append(fields);
  }
  return list;
}

void addIndex(Module& module) {
  using Index = HxIndexStore;
  method(module, "make", [](Value documents, std::string_view definition) {
    if (auto* store = documents.as<HxDocStore>()) return make<Index>(Ref(store), definition);
    if (auto* store = documents.as<ZuDocStore>()) return make<Index>(Ref(store), definition);
    throw Error("HxIndexStore.make takes a document store");
  });
  method(module, "queryP", [](Ref<Index> index, std::string_view sql, Args arguments) {
    return index->queryP(sql, Values(arguments))->mapDataP([](Rows rows) { return listOf(rows); });
  });
  method(module, "queryB", [](Ref<Index> index, std::string_view sql, Args arguments) {
    return index->queryB(sql, Values(arguments))->mapB([](Rows rows) { return listOf(rows); });
  });
  method(module, "sizeOfIndexQueueB", &Index::sizeOfIndexQueueB);
  method(module, "DEBUG_dumpCoverageP", &Index::DEBUG_dumpCoverageP);
  method(module, "close", &Closeable::close);
}

void addAgent(Module& module) {
  using Agent = HxSyncAgent;
  method(module, "make", [](Ref<HxDocStore> store, Ref<HxSyncPeer> peer, std::string name) {
    return make<Agent>(store, peer, name);
  });
  method(module, "getChangesP", &Agent::getChangesP);
  method(module, "sendUpdatesP", &Agent::sendUpdatesP);
  method(module, "syncUntilDoneP", &Agent::syncUntilDoneP);
  method(module, "isSyncingAutomaticallyB", &Agent::isSyncingAutomaticallyB);
  method(module, "startAutomaticSync", &Agent::startAutomaticSync);
  method(module, "stopAutomaticSync", &Agent::stopAutomaticSync);
  method(module, "syncPeer", [](Ref<Agent> agent) { return agent->syncPeer(); });
  method(module, "setLogLevel", &Agent::setLogLevel);
  method(module, "close", &Closeable::close);
}

/// Adds the functions of a simulated sync peer. Its answers are given as a status and values, such
/// as "error", "offline".
void addPeer(Module& module) {
  using Peer = HxTestSyncPeer;
  method(module, "make", [] { return make<Peer>(); });
  method(module, "docStore", [](Ref<Peer> peer) { return peer->docStore(); });
  method(module, "delayNextChangedDocsP", &Peer::delayNextChangedDocsP);
  method(module, "overrideNextChangedDocsPResponse",
         [](Ref<Peer> peer, std::string_view status, Args values) {
           peer->overrideNextChangedDocsPResponse(Outcome(status, values));
         });
  method(module, "delayNextSendUpdatesP", &Peer::delayNextSendUpdatesP);
  method(module, "overrideNextSendUpdatesPResponse",
         [](Ref<Peer> peer, std::string_view status, Args values) {
           peer->overrideNextSendUpdatesPResponse(Outcome(status, values));
         });
  method(module, "partiallyFailNextSendUpdatesPResponse",
         &Peer::partiallyFailNextSendUpdatesPResponse);
  method(module, "overrideNextMaxUpdatesPerSendResponse",
         &Peer::overrideNextMaxUpdatesPerSendResponse);
  method(module, "sinceArgToLastChangedDocsPCall",
         [](Ref<Peer> peer) { return peer->sinceArgToLastChangedDocsPCall(); });
  method(module, "argsToLastSendUpdatesPCall",
         [](Ref<Peer> peer) { return peer->argsToLastSendUpdatesPCall(); });
  method(module, "countSendUpdatesPCalls",
         [](Ref<Peer> peer) { return peer->countSendUpdatesPCalls(); });
  method(module, "close", &Closeable::close);
}

/// Adds functions that tell which photos in the slot store still have to be sent.
void addSyncStatus(Module& module) {
  using Index = Ref<HxIndexStore>;
  method(module, "countAssetsToBeUploadedB",
         [](Index index) { return HxZuSyncStatus::countAssetsToBeUploadedB(*index); });
  method(module, "syncStatusForAssetB", [](Index index, std::string_view assetId) {
    return HxZuSyncStatus::syncStatusForAssetB(*index, assetId);
  });
}

}  // namespace

void ToolsModules::addStoresTo(ModuleRegistry& registry) {
  registry.add("ZuDocStore", addOverlayStore);
  registry.add("HxDocStore", addSlotStore);
  registry.add("HxIndexStore", addIndex);
  registry.add("HxSyncAgent", addAgent);
  registry.add("HxTestSyncPeer", addPeer);
  registry.add("HxZuSyncStatus", addSyncStatus);
}

}  // namespace talvo
