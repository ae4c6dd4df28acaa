#include "docstore/ZuDocStoreEventProcessorImp.h"

#include "core/ModuleRegistry.h"
#include "docstore/StoreOpener.h"
#include "docstore/ZuDocStoreImp.h"
#include "runtime/HxRequestDispatcher.h"

namespace talvo {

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

  onMessage("localStateP", [opener](std::optional<Text> name) {
    return name ? opener->store().localState(*name) : Value();
  });
  onMessage("localStateB",
            [opener](std::string name) { return opener->store().localStateB(name); });
  onMessageNoCancel("setLocalState", [opener](std::string name, Value value) {
    opener->store().setLocalState(name, value);
  });
  onMessage("docValue", [opener](Text docType, Text docId, std::optional<Table> options) {
    bool separateValues = options && (*options)["separateValues"].isTrue();
    return opener->store().docValue(docType, docId, separateValues);
  });
  onMessageNoCancel("setServerValue", [opener](Text docType, Text docId, const Table& serverValue,
                                               std::optional<Table> options) {
    bool clearsLocalOverlay = options && (*options)["clearLocalOverlay"].isTrue();
    opener->store().setServerValue(docType, docId, serverValue, clearsLocalOverlay);
  });
  onMessageNoCancel("resolveConflict",
                    [opener](Text docType, Text docId, int64_t changeCounter, Text resolveWith) {
                      opener->store().resolveConflict(docType, docId, changeCounter, resolveWith);
                    });
  onMessageNoCancel("applyOverlay",
                    [opener](const Table& args) { opener->store().applyOverlay(args); });
  onMessage("changedDocs",
            [opener](const Table& args) { return opener->store().changedDocs(args); });
  onMessage("addDocChangeCounterRequest",
            [opener] { return opener->store().addDocChangeCounterRequest(); });
  onMessage("docChangeCounter", [opener] { return opener->store().docChangeCounter(); });
  onMessageNoCancel("halt", [opener] { return opener->store().halt(); });
  onMessage("PERF_collectQueryPerformanceStats",
            [opener] { opener->store().PERF_collectQueryPerformanceStats(); });
  onMessage("PERF_dumpQueryPerformanceStats",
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
