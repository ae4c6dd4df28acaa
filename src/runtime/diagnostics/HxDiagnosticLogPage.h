#pragma once

// The diagnostic log as an HTML page: header, table of contents, sections, and the scripts that
// draw its charts in the browser.

#include <map>
#include <string>

#include "runtime/diagnostics/HxDiagnosticLog.h"

namespace talvo::HxDiagnosticLogPage {

/// A section whose body is HTML by now, under its id.
using Sections = std::map<std::string, LogSection, std::less<>>;

std::string page(std::string_view appName, const Sections& sections);
/// A section's table as nested lists.
std::string renderBody(const Table& body);
/// "75 seconds (1 minutes, 15 seconds)".
std::string uptimeText(double seconds);
/// The same table for programs to read: charts as their numbers.
Value automationData(const Value& body);

}  // namespace talvo::HxDiagnosticLogPage
