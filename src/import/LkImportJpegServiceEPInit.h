#pragma once

namespace talvo {

class ModuleRegistry;

/// The import worker, for files of all kinds: it takes requests (ImportMessages.h) for
/// ImportQueue.h.
namespace LkImportJpegServiceEPInit {

void addTo(ModuleRegistry& registry);

}  // namespace LkImportJpegServiceEPInit

}  // namespace talvo
