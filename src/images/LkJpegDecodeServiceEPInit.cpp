#include "images/LkJpegDecodeServiceEPInit.h"

#include "core/ModuleRegistry.h"
#include "images/LkJpegDecodeService.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/HxRequestDispatcher.h"

namespace talvo::LkJpegDecodeServiceEPInit {

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxCurrentThread::setThreadPriority(
        HxPlatformInfo::current().isAndroid ? Threads::Priority::high : Threads::Priority::low);
    HxRequestDispatcher::onMessage(decode, [](Value data, std::optional<double> size) {
      auto* jpeg = data.as<DataBlob>();
      if (!jpeg)
        throw Error("Argument to decode was not a LkData, type:  " + std::string(data.kindName()) +
                    " value: " + data.toText());
      HxRequestDispatcher::deferredClose(Ref<Closeable>(jpeg));
      Ref<LkImage> image = LkJpegDecodeService::decode(*jpeg, size);
      if (!image) throw Error("The image data could not be decoded");
      HxRequestDispatcher::deferredClose(image);
      return image;
    });
  });
}

}  // namespace talvo::LkJpegDecodeServiceEPInit
