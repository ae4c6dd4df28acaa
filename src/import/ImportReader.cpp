/*
 * Hands the analysis of an import item to a worker that is kept as module state: readP sends the
 * needed fields as a request, and the handler that addTo registers builds an item from them and
 * passes it to HxImport. Both sides use kWorker and kRead, which tie a request to its handler.
 */
#include "import/ImportReader.h"

#include "core/ModuleRegistry.h"
#include "import/HxImport.h"
#include "platform/HxCurrentThread.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

namespace {

constexpr const char* kWorker = "ImportReader";
constexpr Ask<Table(std::string filePath, std::string assetUrl, Value originalData,
                    bool wantsAutoCorrect)>
    kRead{"read"};

struct Reader final : ModuleState {
  void releaseObjects() override { worker = nullptr; }
  Ref<HxWorkerThread> worker = make<HxWorkerThread>(kWorker);
};

}  // namespace

Promise<Table> ImportReader::readP(const ImportItem& item) {
  // Four fields cross to the worker. Another field that the analysis needs has to be added here,
  // in kRead and in the handler.
  return Universe::current().state<Reader>().worker->requestP(
      kRead(item.filePath, item.assetUrl, Value(item.originalData), item.wantsAutoCorrect));
}

void ImportReader::addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxCurrentThread::setThreadPriority(Threads::Priority::low);
    HxRequestDispatcher::onMessage(kRead, [](const std::string& filePath, const std::string& url,
                                             const Value& data, bool wantsAutoCorrect) {
      return HxImport::analyzeAssetMapper({.filePath = filePath,
                                           .assetUrl = url,
                                           .originalData = Ref<DataBlob>(data.as<DataBlob>()),
                                           .wantsAutoCorrect = wantsAutoCorrect});
    });
  });
}

}  // namespace talvo
