#pragma once

// The worker that collects the sections of the diagnostic log and makes its page; clients reach it
// through HxDiagnosticLog.

#include "runtime/workers/Ask.h"

namespace talvo {

class ModuleRegistry;

namespace HxDiagnosticLogImp {

void addTo(ModuleRegistry& registry);

// What it can be asked.

using Text = std::string_view;
inline constexpr Ask<void(Text name, Text id, double weight, Value body, bool outputForAutomation)>
    addSectionToLog{"addSectionToLog"};
inline constexpr Ask<void(Table stats)> receiveThreadStats{"receiveThreadStats"};
/// The page, and the automation data or nothing.
inline constexpr Ask<Promise<std::string, Value>(std::optional<Text> appName)> generateHtmlReportP{
    "generateHtmlReportP"};
/// In seconds.
inline constexpr Ask<double()> reportingInterval{"reportingInterval"};
/// Gives all that can be asked from then on.
inline constexpr Ask<Table(Text moduleName)> registerDiagnosticUtility{"registerDiagnosticUtility"};

}  // namespace HxDiagnosticLogImp

}  // namespace talvo
