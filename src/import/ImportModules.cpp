#include "import/ImportModules.h"

#include "import/LkImportJpegServiceEPInit.h"

namespace talvo {

void ImportModules::addTo(ModuleRegistry& registry) { LkImportJpegServiceEPInit::addTo(registry); }

}  // namespace talvo
