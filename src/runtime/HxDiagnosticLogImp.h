#pragma once

// The worker that collects the sections of the diagnostic log and makes its page; clients reach it
// through HxDiagnosticLog.

namespace talvo {

class ModuleRegistry;

namespace HxDiagnosticLogImp {
void addTo(ModuleRegistry& registry);
}

}  // namespace talvo
