/*
 * Passes the registry on to the module, which registers itself.
 */
#include "images/ImagesModules.h"

#include "images/LkJpegDecodeServiceEPInit.h"

namespace talvo {

void ImagesModules::addTo(ModuleRegistry& registry) { LkJpegDecodeServiceEPInit::addTo(registry); }

}  // namespace talvo
