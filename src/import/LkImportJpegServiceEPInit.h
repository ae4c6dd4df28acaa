#pragma once

namespace talvo {

class ModuleRegistry;

/// The import worker, for files of all kinds: it takes requests (ImportMessages.h), puts their
/// items in order, and hands one after the other to ImportSteps.h.
namespace LkImportJpegServiceEPInit {

void addTo(ModuleRegistry& registry);

}  // namespace LkImportJpegServiceEPInit

}  // namespace talvo
