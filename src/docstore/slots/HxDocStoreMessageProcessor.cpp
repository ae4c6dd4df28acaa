#include "docstore/slots/HxDocStoreMessageProcessor.h"

#include "core/ModuleRegistry.h"
#include "docstore/StoreOpener.h"
#include "docstore/slots/HxDocStoreImp.h"
#include "docstore/slots/HxDocStoreMessages.h"
#include "runtime/workers/HxRequestDispatcher.h"

namespace talvo {

namespace Messages = HxDocStoreMessages;

namespace {

void initMessageProcessor(std::string path) {
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;
  using Text = std::string_view;
  using OptionalText = std::optional<std::string_view>;
  auto opener = std::make_shared<StoreOpener<HxDocStoreImp>>("HxDocStoreImp", std::move(path));

  onMessage(Messages::docValue, [opener](Text docId, OptionalText slot) {
    return opener->store().docValue(docId, slot.value_or("main"));
  });
  onMessage(Messages::docValueB, [opener](Text docId, OptionalText slot) {
    return opener->store().docValueB(docId, slot.value_or("main"));
  });
  onMessageNoCancel(Messages::setDocValue, [opener](const Table& document) {
    return opener->store().setDocValue(document);
  });
  onMessageNoCancel(Messages::bulkSetDocValue, [opener](const Table& documents) {
    opener->store().bulkSetDocValue(documents);
  });
  onMessageNoCancel(Messages::applyOverlay, [opener](const Table& overlay) {
    return opener->store().applyOverlay(overlay);
  });
  onMessageNoCancel(Messages::applyOverlays,
                    [opener](const Table& edits) { opener->store().applyOverlays(edits); });
  onMessageNoCancel(Messages::copySlotToSlot, [opener](Text docId, Text fromSlot, Text toSlot) {
    return opener->store().copySlotToSlot(docId, fromSlot, toSlot);
  });
  onMessageNoCancel(Messages::quietlyDeleteSlot,
                    [opener](Text docId, Text slot, std::optional<int64_t> counter) {
                      opener->store().quietlyDeleteSlot(docId, slot, counter);
                    });
  onMessageNoCancel(Messages::quietlyDeleteSlots,
                    [opener](const Table& slots) { opener->store().quietlyDeleteSlots(slots); });
  onMessage(Messages::docChangeCounterB, [opener] { return opener->store().docChangeCounterB(); });
  onMessage(Messages::docChangeCounter, [opener] { return opener->store().docChangeCounter(); });
  onMessage(Messages::changedDocs,
            [opener](const Table& options) { return opener->store().changedDocs(options); });
  onMessage(Messages::unseenFrom, [opener] { return opener->store().lineage().unseenFrom(); });
  onMessageNoCancel(Messages::beginToFollow,
                    [opener] { opener->store().lineage().beginToFollow(); });
  HxRequestDispatcher::enableDiagnosticLogForRequestStats();
}

}  // namespace

void HxDocStoreMessageProcessor::addTo(ModuleRegistry& registry) {
  registry.add("HxDocStoreMessageProcessor", [](Module& module) {
    module.functions.emplace("initMessageProcessor", Function(initMessageProcessor));
  });
}

}  // namespace talvo
