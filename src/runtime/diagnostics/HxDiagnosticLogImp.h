#pragma once

// The worker that collects the sections of the diagnostic log and creates its page. Clients use it
// through HxDiagnosticLog.h.

#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace HxDiagnosticLogImp {

void addTo(ModuleRegistry& registry);

// The worker's requests.

using Text = std::string_view;
inline constexpr Ask<void(Text name, Text id, double weight, Value body, bool outputForAutomation)>
    addSectionToLog{"addSectionToLog"};
/// Creates a report. The answer is its HTML page, and the automation data or an absent value.
inline constexpr Ask<Promise<std::string, Value>(std::optional<Text> appName)> generateHtmlReportP{
    "generateHtmlReportP"};
/// Returns how many seconds it takes to create a report.
inline constexpr Ask<double()> reportingInterval{"reportingInterval"};
/// Loads a module. Returns the names of all messages that the worker answers from then on.
inline constexpr Ask<Table(Text moduleName)> registerDiagnosticUtility{"registerDiagnosticUtility"};

}  // namespace HxDiagnosticLogImp

}  // namespace talvo
