#pragma once

namespace talvo {

class ModuleRegistry;

/// The import worker, for photos and videos of all formats. Passes requests (ImportMessages.h) on
/// to ImportQueue.h.
namespace LkImportJpegServiceEPInit {

void addTo(ModuleRegistry& registry);

}  // namespace LkImportJpegServiceEPInit

}  // namespace talvo
