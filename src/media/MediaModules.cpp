#include "media/MediaModules.h"

#include "media/LkExportJpegService.h"
#include "media/LkImportJpegServiceEPInit.h"
#include "media/LkShareJpegService.h"

namespace talvo {

void MediaModules::addTo(ModuleRegistry& registry) {
  LkImportJpegServiceEPInit::addTo(registry);
  LkExportJpegService::addWorkerTo(registry);
  LkShareJpegService::addWorkerTo(registry);
}

}  // namespace talvo
