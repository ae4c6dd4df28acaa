#pragma once

namespace talvo {

class ModuleRegistry;

/// The import worker; see ImportMessages.h.
namespace LkImportJpegServiceEPInit {

void addTo(ModuleRegistry& registry);

}  // namespace LkImportJpegServiceEPInit

}  // namespace talvo
