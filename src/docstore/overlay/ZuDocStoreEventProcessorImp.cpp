#include "docstore/overlay/ZuDocStoreEventProcessorImp.h"

#include "core/ModuleRegistry.h"
#include "docstore/StoreOpener.h"
#include "docstore/overlay/ZuDocStoreImp.h"
#include "docstore/overlay/ZuDocStoreMessages.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace Messages = ZuDocStoreMessages;

namespace {

void initMessageProcessor(const Value& storeId) {
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;
  using Text = std::string_view;
  if (!storeId.isText())
    throw Error("ZuDocStoreEventProcessorImp: started with invalid catalogId = " +
                storeId.toText());
  auto opener =
      std::make_shared<StoreOpener<ZuDocStoreImp>>("ZuDocStoreImp", std::string(storeId.text()));

  onMessage(Messages::localStateP, [opener](std::optional<Text> name) {
    return name ? opener->store().localState(*name) : Value();
  });
  onMessage(Messages::localStateB,
            [opener](std::string name) { return opener->store().localStateB(name); });
  onMessageNoCancel(Messages::setLocalState, [opener](std::string name, Value value) {
    opener->store().setLocalState(name, value);
  });
  onMessage(Messages::docValue, [opener](Text docType, Text docId, std::optional<Table> options) {
    bool separateValues = options && (*options)["separateValues"].isTrue();
    return opener->store().docValue(docType, docId, separateValues);
  });
  onMessageNoCancel(
      Messages::setServerValue,
      [opener](Text docType, Text docId, const Table& serverValue, std::optional<Table> options) {
        bool clearsLocalOverlay = options && (*options)["clearLocalOverlay"].isTrue();
        opener->store().setServerValue(docType, docId, serverValue, clearsLocalOverlay);
      });
  onMessageNoCancel(
      Messages::resolveConflict, [opener](Text docType, Text docId, int64_t changeCounter,
                                          Text resolveWith, const Table& overlay) {
        opener->store().resolveConflict(docType, docId, changeCounter, resolveWith, overlay);
      });
  onMessageNoCancel(Messages::applyOverlay,
                    [opener](const Table& args) { opener->store().applyOverlay(args); });
  onMessageNoCancel(Messages::applyOverlays,
                    [opener](const Table& edits) { opener->store().applyOverlays(edits); });
  onMessageNoCancel(Messages::setServerValues, [opener](const Table& documents) {
    return opener->store().setServerValues(documents);
  });
  onMessage(Messages::changedDocs,
            [opener](const Table& args) { return opener->store().changedDocs(args); });
  onMessage(Messages::unseenFrom, [opener] { return opener->store().lineage().unseenFrom(); });
  onMessageNoCancel(Messages::beginToFollow,
                    [opener] { opener->store().lineage().beginToFollow(); });
  onMessage(Messages::addDocChangeCounterRequest,
            [opener] { return opener->store().addDocChangeCounterRequest(); });
  onMessage(Messages::docChangeCounter, [opener] { return opener->store().docChangeCounter(); });
  onMessageNoCancel(Messages::halt, [opener, id = std::string(storeId.text())] {
    opener->halt();
    return ZuDocStoreImp::fileOf(id);
  });
  onMessage(Messages::PERF_collectQueryPerformanceStats,
            [opener] { opener->store().PERF_collectQueryPerformanceStats(); });
  onMessage(Messages::PERF_dumpQueryPerformanceStats,
            [opener] { opener->store().PERF_dumpQueryPerformanceStats(); });
  HxRequestDispatcher::enableDiagnosticLogForRequestStats();
}

}  // namespace

void ZuDocStoreEventProcessorImp::addTo(ModuleRegistry& registry) {
  registry.add("ZuDocStoreEventProcessorImp", [](Module& module) {
    module.functions.emplace("initMessageProcessor", Function(initMessageProcessor));
  });
}

}  // namespace talvo
