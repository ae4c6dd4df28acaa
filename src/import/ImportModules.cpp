/*
 * Hands the one registry to two service modules and to the reader, each of which adds itself.
 */
#include "import/ImportModules.h"

#include "import/ImportReader.h"
#include "import/LkImportJpegServiceEPInit.h"
#include "import/LkImportJpegServiceMetrics.h"

namespace talvo {

void ImportModules::addTo(ModuleRegistry& registry) {
  LkImportJpegServiceEPInit::addTo(registry);
  LkImportJpegServiceMetrics::addTo(registry);
  ImportReader::addTo(registry);
}

}  // namespace talvo
