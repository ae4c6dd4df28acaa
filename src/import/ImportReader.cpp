#include "import/ImportReader.h"

#include "core/ModuleRegistry.h"
#include "import/HxImport.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "runtime/workers/HxWorkerThread.h"

namespace talvo {

namespace {

constexpr const char* kWorker = "ImportReader";
constexpr Ask<Table(std::string filePath, std::string assetUrl, Value originalData,
                    bool wantsAutoCorrect)>
    kRead{"read"};

struct Readers final : ModuleState {
  void releaseObjects() override { workers = {}; }
  /// Returns the workers in turn.
  HxWorkerThread& next() {
    const size_t number = turn++ % workers.size();
    Ref<HxWorkerThread>& worker = workers[number];
    if (!worker) worker = make<HxWorkerThread>(kWorker, std::to_string(number + 1));
    return *worker;
  }
  std::vector<Ref<HxWorkerThread>> workers{ImportReader::atOnce()};
  size_t turn = 0;
};

}  // namespace

size_t ImportReader::atOnce() { return HxPlatformInfo::current().isDesktop ? 4 : 2; }

Promise<Table> ImportReader::readP(const ImportItem& item) {
  return Universe::current().state<Readers>().next().requestP(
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
