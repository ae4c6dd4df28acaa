#pragma once

// The diagnostic log as an HTML page: header, table of contents, sections, and the scripts that
// draw its charts in the browser.

#include <map>
#include <string>

#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo::HxDiagnosticLogPage {

/// Sections by id. Their bodies have been converted to HTML.
using Sections = std::map<std::string, LogSection, std::less<>>;

std::string page(std::string_view appName, const Sections& sections);
/// Converts a section's table to HTML, as nested lists. `depth` is the number of tables around it.
std::string renderBody(const Table& body, int depth = 0);
/// Returns a duration as text, for example "75 seconds (1 minutes, 15 seconds)".
std::string uptimeText(double seconds);
/// Converts the body of a section to plain data, for programs that read the report. Each sparkline
/// is replaced by its title and numbers, and ready-made HTML by its raw data.
Value automationData(const Value& body);

}  // namespace talvo::HxDiagnosticLogPage
