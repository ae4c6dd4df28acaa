#include "docstore/HxDocStoreMessageProcessor.h"

#include "core/ModuleRegistry.h"
#include "core/Universe.h"
#include "docstore/HxDocStoreImp.h"
#include "runtime/HxRequestDispatcher.h"

namespace talvo {

namespace {

/// Keeps the store open. One that can't be opened, as on a full disk, is tried again later, and
/// every request until then is answered with the reason.
class Opener {
 public:
  explicit Opener(std::string path) : path_(std::move(path)) {}

  HxDocStoreImp& store() {
    if (store_) return *store_;
    double now = Universe::current().process().clock().monotonic();
    if (!fault_.empty() && now < failedAt_ + kPause) throw Error(fault_);
    try {
      store_ = make<HxDocStoreImp>(path_);
    } catch (const Error& error) {
      fault_ = "Can't open the documents in " + path_ + ": " + error.message();
      failedAt_ = now;
      LkLogging::log("HxDocStoreImp").error(fault_);
      throw Error(fault_);
    }
    return *store_;
  }

 private:
  static constexpr double kPause = 1;  // seconds

  std::string path_;
  Ref<HxDocStoreImp> store_;
  std::string fault_;
  double failedAt_ = 0;
};

void initMessageProcessor(std::string path) {
  using HxRequestDispatcher::onMessage;
  using HxRequestDispatcher::onMessageNoCancel;
  using Text = std::string_view;
  using OptionalText = std::optional<std::string_view>;
  auto opener = std::make_shared<Opener>(std::move(path));
  try {
    opener->store();
  } catch (const Error&) {
    // The requests will be told.
  }

  onMessage("docValue", [opener](Text docId, OptionalText slot) {
    return opener->store().docValue(docId, slot.value_or("main"));
  });
  onMessage("docValueB", [opener](Text docId, OptionalText slot) {
    return opener->store().docValueB(docId, slot.value_or("main"));
  });
  onMessageNoCancel("setDocValue", [opener](const Table& document) {
    return opener->store().setDocValue(document);
  });
  onMessageNoCancel("bulkSetDocValue", [opener](const Table& documents) {
    opener->store().bulkSetDocValue(documents);
  });
  onMessageNoCancel("applyOverlay", [opener](const Table& overlay) {
    return opener->store().applyOverlay(overlay);
  });
  onMessageNoCancel("copySlotToSlot", [opener](Text docId, Text fromSlot, Text toSlot) {
    return opener->store().copySlotToSlot(docId, fromSlot, toSlot);
  });
  onMessageNoCancel("quietlyDeleteSlot", [opener](Text docId, Text slot) {
    opener->store().quietlyDeleteSlot(docId, slot);
  });
  onMessage("docChangeCounterB", [opener] { return opener->store().docChangeCounterB(); });
  onMessage("docChangeCounter", [opener] { return opener->store().docChangeCounter(); });
  onMessage("changedDocs",
            [opener](const Table& options) { return opener->store().changedDocs(options); });
  HxRequestDispatcher::enableDiagnosticLogForRequestStats();
}

}  // namespace

void HxDocStoreMessageProcessor::addTo(ModuleRegistry& registry) {
  registry.add("HxDocStoreMessageProcessor", [](Module& module) {
    module.functions.emplace("initMessageProcessor", Function(initMessageProcessor));
  });
}

}  // namespace talvo
