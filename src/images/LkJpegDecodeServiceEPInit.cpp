/*
 * Registers the module that a decode worker loads by name. Loading it sets the thread's priority
 * and installs two handlers, one for decoding a JPEG and one for making renditions again. Errors
 * that the handlers raise become failed requests for the caller.
 */
#include "images/LkJpegDecodeServiceEPInit.h"

#include "core/ModuleRegistry.h"
#include "images/LkImportJpegService.h"
#include "images/LkJpegDecodeService.h"
#include "images/Renditions.h"
#include "platform/Files.h"
#include "platform/HxCurrentThread.h"
#include "platform/HxPlatformInfo.h"
#include "runtime/workers/HxRequestDispatcher.h"
#include "util/LkData.h"

namespace talvo::LkJpegDecodeServiceEPInit {

namespace {

// Videos go through the same analysis as at import, and `develop` has no effect on them. Photos
// are rendered with their edits.
MadeRenditions renditionsOf(const std::string& path, bool isVideo, const Table& develop) {
  if (isVideo) {
    const Table video = LkImportJpegService::analyzeVideo({{"filePath", path}});
    return Outcome::data(video["thumbData"], video["thumbnail2xData"], video["previewData"]);
  }
  const std::string bytes = Files::current().read(path);
  Renditions made = Renditions::of(Picture(bytes), DevelopSettings::of(develop));
  // The order must match `MadeRenditions`. All three have the same type, so the compiler wouldn't
  // notice a swap.
  return Outcome::data(LkData::make(std::move(made.thumbnail)),
                       LkData::make(std::move(made.thumbnail2x)),
                       LkData::make(std::move(made.preview)));
}

}  // namespace

void addTo(ModuleRegistry& registry) {
  registry.add(kWorker, [](Module&) {
    HxCurrentThread::setThreadPriority(
        HxPlatformInfo::current().isAndroid ? Threads::Priority::high : Threads::Priority::low);
    HxRequestDispatcher::onMessage(decode, [](Value data, std::optional<double> size) {
      auto* jpeg = data.as<DataBlob>();
      if (!jpeg)
        throw Error("Argument to decode was not a LkData, type:  " + std::string(data.kindName()) +
                    " value: " + data.toText());
      // Registered before decoding, so that it also covers requests that fail below.
      HxRequestDispatcher::deferredClose(Ref<Closeable>(jpeg));
      Ref<LkImage> image = LkJpegDecodeService::decode(*jpeg, size);
      // `decode` reports bad bytes as null, which would otherwise reach the caller as a successful
      // answer.
      if (!image) throw Error("The image data could not be decoded");
      HxRequestDispatcher::deferredClose(image);
      return image;
    });
    HxRequestDispatcher::onMessage(makeRenditions, &renditionsOf);
  });
}

}  // namespace talvo::LkJpegDecodeServiceEPInit
