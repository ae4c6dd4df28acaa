#include "media/MediaModules.h"

#include "media/LkImportJpegServiceEPInit.h"

namespace talvo {

void MediaModules::addTo(ModuleRegistry& registry) { LkImportJpegServiceEPInit::addTo(registry); }

}  // namespace talvo
