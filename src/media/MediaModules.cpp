#include "media/MediaModules.h"

#include "media/LkExportJpegService.h"
#include "media/LkShareJpegService.h"

namespace talvo {

void MediaModules::addTo(ModuleRegistry& registry) {
  LkExportJpegService::addWorkerTo(registry);
  LkShareJpegService::addWorkerTo(registry);
}

}  // namespace talvo
