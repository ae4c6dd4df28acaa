#pragma once

// The model behind the diagnostic-log screen: makes the report and shows its progress.

#include "bridge/HxModel.h"

namespace talvo::TalDiagnosticLog {

/// The value's fields:
///   diagnosticRunning  true until the first report is ready
///   progress           of the latest report, from 0 to 1; absent before the first
///   htmlBody           the report as HTML; false while there is none
///   automationFile     path of the file with the report's data for programs; absent or false
///                      if there is no such file
/// The event "generateDiagnosticLog" starts a report.
Ref<HxModel> diagnosticModel();

}  // namespace talvo::TalDiagnosticLog
